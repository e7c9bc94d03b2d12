/** The BCP 47 tags of languages whose codes are none: browsers and `Intl` know no "sr-lt". */
const tags: Record<string, string> = { 'de-du': 'de', 'sr-cr': 'sr-Cyrl', 'sr-lt': 'sr-Latn' }

export const rightToLeft = ['ar', 'fa', 'he']

/** The BCP 47 tag of one of our language codes. */
export function toTag(language: string): string {
  return tags[language] ?? language
}

/**
 * Which of the offered languages suits a device or a user: the same code, or else the language without
 * its region, or else one in the same script, so that "zh-Hant-HK" gets "zh-tw".
 */
export function matchLanguage(locale: string, offered: string[]): string | undefined {
  const code = locale.toLowerCase()
  const [language] = code.split('-')
  const known = [code, language].find((each) => offered.includes(each))
  return known ?? offered.find((each) => toScript(each) === toScript(code))
}

/** The language and script of a code, such as "zh-Hant". A site may have codes that are no tags. */
function toScript(code: string): string {
  try {
    const { language, script } = new Intl.Locale(toTag(code)).maximize()
    return `${language}-${script}`
  } catch {
    return code
  }
}
