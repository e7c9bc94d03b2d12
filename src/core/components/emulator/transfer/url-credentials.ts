/**
 * Excludes a backslash, which ends the host like "/". Otherwise "https://school.example\@other.example" would
 * lose its host as userinfo, and the token would go to the other site.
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
