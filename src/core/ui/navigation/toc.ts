/** A row of a table of contents. */
export interface TocEntry {
  title: string
  /** The depth of its indentation, from 0. */
  level: number
}

/** The nearest entries before and after `current` that can be chosen. */
export function findNeighbours<T>(
  entries: T[],
  current: T | undefined,
  canChoose: (entry: T) => unknown = () => true,
): { previous?: T; next?: T } {
  const index = current === undefined ? -1 : entries.indexOf(current)
  if (index < 0) return {}
  return {
    previous: entries.slice(0, index).findLast(canChoose),
    next: entries.slice(index + 1).find(canChoose),
  }
}
