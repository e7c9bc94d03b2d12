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

/** A copy of plain data, in which no string has surrogates. */
export function stripUnicodeData<T>(data: T): T {
  if (typeof data === 'string') return stripUnicode(data) as T
  if (Array.isArray(data)) return data.map(stripUnicodeData) as T
  if (typeof data !== 'object' || data === null) return data
  const strip = ([key, value]: [string, unknown]) => [key, stripUnicodeData(value)]
  return Object.fromEntries(Object.entries(data).map(strip)) as T
}
