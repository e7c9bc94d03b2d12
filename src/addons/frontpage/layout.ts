export type FrontpageItem =
  'news' | 'categories' | 'enrolled-course-list' | 'all-course-list' | 'course-search'

const itemsByNumber: Record<number, FrontpageItem | undefined> = {
  0: 'news',
  2: 'categories',
  4: 'categories',
  5: 'enrolled-course-list',
  6: 'all-course-list',
  7: 'course-search',
}

/** The items that the site setting `frontpageloggedin` lists by number, each once. */
export function parseItems(setting = ''): FrontpageItem[] {
  const items = setting.split(',').flatMap((entry) => itemsByNumber[parseInt(entry, 10)] ?? [])
  return [...new Set(items)]
}

/** Where the sections go: the site's own topic section above the items, the main menu below them. */
export function placeSections<S>(sections: S[], hasTopicSection: boolean): { top?: S; bottom?: S } {
  return hasTopicSection
    ? { top: sections.at(-1), bottom: sections.at(-2) }
    : { bottom: sections.at(-1) }
}
