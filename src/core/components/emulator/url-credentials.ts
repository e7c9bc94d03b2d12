/** A backslash ends the host as "/" does. Else what is taken out could be the site that a token is for. */
const credentialsPattern = /^(https?:\/\/)([^:@/\\?#]+(?::[^@/\\?#]*)?)@/

/** Moves a user name and password that stand in an address into the header that carries them. */
export function takeCredentials(url: string): { url: string; headers: Record<string, string> } {
  const credentials = url.match(credentialsPattern)?.[2]
  if (!credentials) return { url, headers: {} }
  const bytes = new TextEncoder().encode(credentials)
  return {
    url: url.replace(credentialsPattern, '$1'),
    headers: { Authorization: `Basic ${btoa(String.fromCharCode(...bytes))}` },
  }
}
