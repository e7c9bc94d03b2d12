/** Replaces every token value in a string with "secret". */
export function maskTokens(text: string): string {
  const values = [...text.matchAll(/token"?[=:|]"?(\w+)/gi)].map(([, value]) => value)
  // Longest first, because one value may be a prefix of another.
  return values
    .sort((a, b) => b.length - a.length)
    .reduce((masked, value) => masked.replaceAll(value, 'secret'), text)
}
