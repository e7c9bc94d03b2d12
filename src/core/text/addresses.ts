/** Toggles the "www." prefix of a URL's host. */
export function addOrRemoveWWW<T>(url: T): T | string {
  if (typeof url !== 'string') return url
  if (/https?:\/\/www\./.test(url)) return url.replace('www.', '')
  return url.replace('https://', 'https://www.').replace('http://', 'http://www.')
}

export function removeProtocolAndWWW(url: string): string {
  return url.replace(/.*?:\/\//g, '').replace(/^www./, '')
}

export function getUrlProtocol(url: string | undefined): string | undefined {
  return url?.match(/^([^/:.?]+):\/\//)?.[1]
}

/** The scheme, when it is written in lower case. */
export function getUrlScheme(url: string | undefined): string | undefined {
  return url?.match(/^([a-z][a-z0-9+.-]*):/)?.[1]
}

/** The user name in a URL, as in "https://user@school.example/". Not decoded; may be an e-mail address. */
export function getUsernameFromUrl(url: string): string | undefined {
  return url.replace(/^.*?:\/\//, '').match(/^([^/|?#]+)@/)?.[1]
}

export function getLastFileWithoutParams(url: string): string {
  return url.slice(url.lastIndexOf('/') + 1).split('?')[0]
}

export function removeSpecialCharactersForFiles(text: string): string {
  return text.replace(/[#:/?\\]+/g, '_')
}

export function escapeForRegex(text: unknown): string {
  return typeof text === 'string' ? text.replace(/[-[\]{}()*+?.,\\^$|#\s]/g, '\\$&') : ''
}
