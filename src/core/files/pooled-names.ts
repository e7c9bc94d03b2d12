/** The file's name as people know it, without the digest that makes it unique in the file pool. */
export function withoutDigest(name: string): string {
  return name.replace(/_[\da-f]{32}(?=\.[^.]*$|$)/, '')
}
