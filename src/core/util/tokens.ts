/** Puts the word "secret" in place of every token value that a text gives away. */
export function maskTokens(text: string): string {
  const values = [...text.matchAll(/token"?[=:|]"?(\w+)/gi)].map(([, value]) => value)
  // Longer ones first: one value may be the beginning of another.
  return values
    .sort((a, b) => b.length - a.length)
    .reduce((masked, value) => masked.replaceAll(value, 'secret'), text)
}
