/** A row of the page map. A page that waits on the device has no id. */
export interface MapPage {
  id?: number
  title: string
}

export interface LetterGroup {
  label: string
  pages: MapPage[]
}

/**
 * Sorts pages as the locale does and groups runs of equal initials, so a letter can head two groups.
 * Titles that the locale takes for equal are ordered by character codes.
 */
export function constructMap(pages: MapPage[]): LetterGroup[] {
  const { compare } = new Intl.Collator()
  const keyOf = ({ title }: MapPage) => title.toLowerCase().trim()
  const sorted = pages.toSorted(
    (a, b) => compare(keyOf(a), keyOf(b)) || (a.title < b.title ? -1 : 1),
  )
  const groups: LetterGroup[] = []
  for (const page of sorted) {
    const [initial = ''] = page.title.trim()
    const label = initial.toLocaleUpperCase()
    const last = groups.at(-1)
    if (last?.label === label) last.pages.push(page)
    else groups.push({ label, pages: [page] })
  }
  return groups
}

/** Makes sections' edit links absolute: sites write relative URLs, which no link handler would take. */
export function replaceEditLinks(content: string, siteUrl: string): string {
  const beforeTarget = /<a\s(?:[^>]*\s)?href\s*=\s*["']?(?=edit\.php)/gi
  return content.trim().replace(beforeTarget, (start) => `${start}${siteUrl}/mod/wiki/`)
}
