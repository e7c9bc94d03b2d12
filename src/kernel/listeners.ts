/** Tells every listener; one that fails disturbs neither the others nor whoever tells. */
export function tellAll<T>(listeners: Iterable<(news: T) => void>, news: T) {
  for (const listener of listeners) {
    try {
      listener(news)
    } catch (error) {
      console.error(error)
    }
  }
}
