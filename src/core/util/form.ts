/**
 * Encodes a record as a form post: nested values are named `a[b][c]`, null and absent ones left
 * out. A nested value that holds nothing still leaves its "&", as sites are used to.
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
