/**
 * A backslash ends the host like "/". Otherwise the site that a token is for could be stripped as
 * userinfo.
 */
const credentialsPattern = /^(https?:\/\/)([^:@/\\?#]+(?::[^@/\\?#]*)?)@/

/** Moves a URL's userinfo into a Basic Authorization header. */
export function takeCredentials(url: string): { url: string; headers: Record<string, string> } {
  const credentials = url.match(credentialsPattern)?.[2]
  if (!credentials) return { url, headers: {} }
  const bytes = new TextEncoder().encode(credentials)
  return {
    url: url.replace(credentialsPattern, '$1'),
    headers: { Authorization: `Basic ${btoa(String.fromCharCode(...bytes))}` },
  }
}
