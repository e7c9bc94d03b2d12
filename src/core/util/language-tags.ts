/** The BCP 47 tags of languages whose codes are none: browsers and `Intl` know no "sr-lt". */
const tags: Record<string, string> = { 'de-du': 'de', 'sr-cr': 'sr-Cyrl', 'sr-lt': 'sr-Latn' }

export const rightToLeft = ['ar', 'fa', 'he']

/** The BCP 47 tag of one of our language codes. */
export function toTag(language: string): string {
  return tags[language] ?? language
}

/**
 * The language of a build that suits a device's locale: the same code, or else the language without its
 * region, or else one in the same script, so that "zh-Hant-HK" gets "zh-tw".
 */
export function matchLanguage(locale: string, offered: string[]): string | undefined {
  const code = locale.toLowerCase()
  const [language] = code.split('-')
  const known = [code, language].find((each) => offered.includes(each))
  return known ?? offered.find((each) => toScript(toTag(each)) === toScript(code))
}

/** A tag's language and script, such as "zh-Hant". */
function toScript(tag: string): string {
  const { language, script } = new Intl.Locale(tag).maximize()
  return `${language}-${script}`
}
