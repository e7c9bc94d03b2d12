/**
 * Surrogates: characters outside the Basic Multilingual Plane, which old site databases cannot
 * store.
 */
const surrogates = /[\uD800-\uDFFF]/g

export function hasUnicode(text: string): boolean {
  return text.search(surrogates) >= 0
}

/** Checks every string in a record or array, recursively. */
export function hasUnicodeData(data: unknown): boolean {
  if (typeof data === 'string') return hasUnicode(data)
  return typeof data === 'object' && data !== null && Object.values(data).some(hasUnicodeData)
}

export function stripUnicode(text: string): string {
  return text.replace(surrogates, '')
}
