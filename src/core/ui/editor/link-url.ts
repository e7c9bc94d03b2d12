import { withoutToken } from './pasted'

/** Completes what a user typed as a link's address. Undefined if it is not one that may be linked. */
export function toLinkUrl(typed: string): string | undefined {
  const text = typed.trim()
  if (/^[/#]/.test(text)) return text
  // A colon before digits starts a port, as in "school.example:8080".
  const hasScheme = /^(tel:|[a-z][a-z\d+.-]*:(?!\d))/i.test(text)
  const isEmail = /^[^/@]+@[^/@]+$/.test(text)
  const url = hasScheme ? text : `${isEmail ? 'mailto:' : 'https://'}${text}`
  const isAllowed = /^(https?:\/\/[^\s/]+(\/|$)|ftp:|mailto:|tel:)/i.test(url) && URL.canParse(url)
  return isAllowed ? withoutToken(url) : undefined
}
