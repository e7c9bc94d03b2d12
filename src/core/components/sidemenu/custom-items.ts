import { matchLanguage } from '@/core/util/language-tags'

/** How a custom menu item opens: inside the menu's frame, by the application, or in a browser. */
export type CustomItemType = 'embedded' | 'inappbrowser' | 'app' | (string & {})

/** A menu item that the site's administrator has configured. */
export interface CustomMenuItem {
  url: string
  type: CustomItemType
  label: string
  /** The name of an icon, such as "ion-link". */
  icon: string
}

type Label = Pick<CustomMenuItem, 'label' | 'icon'>

/** The language code of a label for all languages. */
const anyLanguage = 'none'

/**
 * Parses a site's menu items, one "label|url|type|language|icon" per line. Lines with the same URL
 * and type are translations of one item, which takes the position of the first.
 */
export function readCustomItems(
  lines: unknown,
  language: string,
  defaultLanguage = 'en',
): CustomMenuItem[] {
  if (typeof lines !== 'string') return []
  const items = new Map<string, { url: string; type: string; labels: Map<string, Label> }>()
  for (const line of lines.split(/\r\n|\r|\n/)) {
    const [label, url, type, lang, icon] = line.split('|').map((field) => field.trim())
    if (!label || !url || !type) continue
    const key = `${url}#${type}`
    const item = items.get(key) ?? { url, type, labels: new Map<string, Label>() }
    const usualIcon = type === 'embedded' ? 'ion-qr-scanner' : 'ion-link'
    items.set(key, item)
    item.labels.set((lang || anyLanguage).toLowerCase().replace('_', '-'), {
      label,
      icon: icon || usualIcon,
    })
  }
  return [...items.values()].map(({ url, type, labels }) => {
    const [first] = labels.values()
    const suiting = matchLanguage(language, [...labels.keys()]) ?? anyLanguage
    const found = [suiting, anyLanguage, defaultLanguage].map((l) => labels.get(l))
    return { url, type, ...(found.find(Boolean) ?? first) }
  })
}
