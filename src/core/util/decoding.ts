/** Wraps a decoder so that malformed input is returned unchanged. */
function orUnchanged<T>(decode: (text: string) => T): (text: string) => T | string {
  return (text) => {
    try {
      return decode(text)
    } catch {
      return text
    }
  }
}

export const safeDecodeURI = orUnchanged(decodeURI)
export const safeDecodeURIComponent = orUnchanged(decodeURIComponent)

/** Returns invalid JSON, and anything but a string, unchanged. */
export function parseJSON(json: unknown): unknown {
  return typeof json === 'string' ? orUnchanged<unknown>(JSON.parse)(json) : json
}
