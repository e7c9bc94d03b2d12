const block = /<(?:lang|span)\b[^>\r\n]*\blang="([\w-]+)"[^>\r\n]*>(.*?)<\/(?:lang|span)>/g

/**
 * Keeps, of a text that the site holds in several languages, the blocks of one of them: the user's,
 * or that of the first block when the user's is not there. A block lies within one line.
 */
export function reduceToLanguage(text: string, language: string): string {
  const languages = [...text.matchAll(block)].map(([, code]) => code)
  const chosen = languages.includes(language) ? language : languages[0]
  return text.replace(block, (_, code: string, content: string) => (code === chosen ? content : ''))
}
