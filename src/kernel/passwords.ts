/**
 * Removes query parameters such as "userpassword" from a URL. A link may carry a password for its handler,
 * but it must never be shown or stored.
 */
export function withoutPasswords(url: string): string {
  return url.replace(/(?<=\?)(\w*password=[^&#]*&?)+|&\w*password=[^&#]*/gi, '')
}
