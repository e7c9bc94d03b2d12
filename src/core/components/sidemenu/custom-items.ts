/** How a custom menu item opens: inside the menu's frame, by the application, or in a browser. */
export type CustomItemType = 'embedded' | 'inappbrowser' | 'app' | (string & {})

/** An entry that the site's own people put into the menu. */
export interface CustomMenuItem {
  url: string
  type: CustomItemType
  label: string
  /** The name of an icon, such as "ion-link". */
  icon: string
}

type Label = Pick<CustomMenuItem, 'label' | 'icon'>

/** Stands for the language of a label that is meant for all. */
const anyLanguage = 'none'

/**
 * Reads a site's menu items, a line each: label, address, type, language and icon, with "|" between.
 * Lines with the same address and type are one item in several languages, at the place of the first.
 */
export function readCustomItems(
  lines: unknown,
  language: string,
  defaultLanguage = 'en',
): CustomMenuItem[] {
  if (typeof lines !== 'string') return []
  const items = new Map<string, { url: string; type: string; labels: Map<string, Label> }>()
  for (const line of lines.split(/\r\n|\r|\n/)) {
    const [label, url, type, wording, icon] = line.split('|').map((field) => field.trim())
    if (!label || !url || !type) continue
    const key = `${url}#${type}`
    const item = items.get(key) ?? { url, type, labels: new Map<string, Label>() }
    const usualIcon = type === 'embedded' ? 'ion-qr-scanner' : 'ion-link'
    items.set(key, item)
    item.labels.set((wording || anyLanguage).toLowerCase(), { label, icon: icon || usualIcon })
  }
  return [...items.values()].map(({ url, type, labels }) => {
    const [first] = labels.values()
    const found = [language.toLowerCase(), anyLanguage, defaultLanguage].map((l) => labels.get(l))
    return { url, type, ...(found.find(Boolean) ?? first) }
  })
}
