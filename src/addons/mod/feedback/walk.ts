/** One page of a list on the site: the page's entries, and how many entries the whole list has. */
type PagedList<Entry> = [entries: Entry[], total: number]

/**
 * Yields the entries of lists that share their page numbers, until every list has reached its total
 * or a page adds nothing. It reads a page only when the entries before it have been taken.
 */
export async function* walkPages<Entry>(
  read: (page: number) => Promise<PagedList<Entry>[]>,
  idOf: (entry: Entry) => number,
): AsyncGenerator<Entry> {
  const seen: Set<number>[] = []
  for (let page = 0; ; page++) {
    let hasGrown = false
    let isComplete = true
    for (const [index, [entries, total]] of (await read(page)).entries()) {
      const ids = (seen[index] ??= new Set())
      const added = ids.size < total ? entries.filter((entry) => !ids.has(idOf(entry))) : []
      for (const entry of added) ids.add(idOf(entry))
      yield* added
      hasGrown ||= added.length > 0
      isComplete &&= ids.size >= total
    }
    if (isComplete || !hasGrown) return
  }
}
