/** Characters that sites with an old database cannot store: those outside the basic plane. */
const refused = /[\uD800-\uDFFF]/g

export function hasUnicode(text: string): boolean {
  return text.search(refused) >= 0
}

/** Looks at every text in a record or list, however deep. */
export function hasUnicodeData(data: unknown): boolean {
  if (typeof data === 'string') return hasUnicode(data)
  return typeof data === 'object' && data !== null && Object.values(data).some(hasUnicodeData)
}

export function stripUnicode(text: string): string {
  return text.replace(refused, '')
}
