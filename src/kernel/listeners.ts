/** Calls every listener. An exception is logged and affects neither the others nor the caller. */
export function notifyAll<T>(listeners: Iterable<(event: T) => void>, event: T) {
  for (const listener of listeners) {
    try {
      listener(event)
    } catch (error) {
      console.error(error)
    }
  }
}
