/**
 * Form-encodes an object: nested values become `a[b][c]`, null and undefined are omitted. An empty
 * nested value still leaves its "&", as sites expect.
 */
export function param(record: object): string {
  return Object.entries(record).flatMap(encodeField).join('&')
}

function encodeField([name, value]: [string, unknown]): string[] {
  if (value === null || value === undefined) return []
  if (typeof value === 'object') {
    return Object.entries(value).map(([key, inner]) => param({ [`${name}[${key}]`]: inner }))
  }
  return [`${encodeURIComponent(name)}=${encodeURIComponent(String(value).toWellFormed())}`]
}
