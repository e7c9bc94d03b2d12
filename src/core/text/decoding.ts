/** What cannot be decoded comes back as it is. */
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

/** Answers texts that are no JSON, and everything that is no text, unchanged. */
export function parseJSON(json: unknown): unknown {
  return typeof json === 'string' ? orUnchanged<unknown>(JSON.parse)(json) : json
}
