/**
 * Removes query parameters such as "userpassword" from a URL. A link may carry one for its handler,
 * but whatever shows or stores the link must not.
 */
export function withoutPasswords(url: string): string {
  return url.replace(/(?<=\?)(\w*password=[^&#]*&?)+|&\w*password=[^&#]*/gi, '')
}
