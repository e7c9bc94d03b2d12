const block = /<(?:lang|span)\b[^>\r\n]*\blang="([\w-]+)"[^>\r\n]*>(.*?)<\/(?:lang|span)>/g

/**
 * Keeps the multi-language blocks in the user's language, or else in that of the first block. A
 * block cannot span lines.
 */
export function reduceToLanguage(text: string, language: string): string {
  const languages = [...text.matchAll(block)].map(([, code]) => code)
  const chosen = languages.includes(language) ? language : languages[0]
  return text.replace(block, (_, code: string, content: string) => (code === chosen ? content : ''))
}
