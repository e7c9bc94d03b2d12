import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { toTag } from '../src/core/util/language-tags.ts'
import { toSerbianLatin } from './serbian.ts'

export type Texts = Record<string, string>

/** Languages that are made from another one. Their folders hold only what differs. */
const bases: Record<string, { language: string; adapt?: (text: string) => string }> = {
  'de-du': { language: 'de' },
  'es-mx': { language: 'es' },
  'sr-lt': { language: 'sr-cr', adapt: toSerbianLatin },
}

/** The codes of ISO 3166-1. */
const countries = `
  AD AE AF AG AI AL AM AO AQ AR AS AT AU AW AX AZ BA BB BD BE BF BG BH BI BJ BL BM BN BO BQ BR BS
  BT BV BW BY BZ CA CC CD CF CG CH CI CK CL CM CN CO CR CU CV CW CX CY CZ DE DJ DK DM DO DZ EC EE
  EG EH ER ES ET FI FJ FK FM FO FR GA GB GD GE GF GG GH GI GL GM GN GP GQ GR GS GT GU GW GY HK HM
  HN HR HT HU ID IE IL IM IN IO IQ IR IS IT JE JM JO JP KE KG KH KI KM KN KP KR KW KY KZ LA LB LC
  LI LK LR LS LT LU LV LY MA MC MD ME MF MG MH MK ML MM MN MO MP MQ MR MS MT MU MV MW MX MY MZ NA
  NC NE NF NG NI NL NO NP NR NU NZ OM PA PE PF PG PH PK PL PM PN PR PS PT PW PY QA RE RO RS RU RW
  SA SB SC SD SE SG SH SI SJ SK SL SM SN SO SR SS ST SV SX SY SZ TC TD TF TG TH TJ TK TL TM TN TO
  TR TT TV TW TZ UA UG UM US UY UZ VA VC VE VG VI VN VU WF WS YE YT ZA ZM ZW
`
  .trim()
  .split(/\s+/)

/** The languages of `config.json`, and English, which stands in for what they lack. */
export function listLanguages(configuration: string): string[] {
  return [...new Set([...Object.keys(JSON.parse(configuration).languages), 'en'])]
}

/** All texts of a language, as the page loads them. */
export async function readTexts(languages: string, language: string): Promise<Texts> {
  return { ...nameCountries(language), ...(await readTranslations(languages, language)) }
}

/** The texts that people have written for a language or its base; `languages` is the folder. */
export async function readTranslations(languages: string, language: string): Promise<Texts> {
  const base = bases[language]
  const inherited = base ? await readTranslations(languages, base.language) : {}
  const adapt = base?.adapt ?? String
  const adapted = Object.entries(inherited).map(([key, text]) => [key, adapt(text)])
  return { ...Object.fromEntries(adapted), ...(await readFolder(join(languages, language))) }
}

async function readFolder(folder: string): Promise<Texts> {
  const files = await readdir(folder).catch(() => [])
  const parts = await Promise.all(
    files.sort().map(async (file) => JSON.parse(await readFile(join(folder, file), 'utf8'))),
  )
  return Object.assign({}, ...parts)
}

/** In the alphabetical order of the language, in which menus list them. */
function nameCountries(language: string): Texts {
  const names = new Intl.DisplayNames(toTag(language), { type: 'region' })
  const { compare } = new Intl.Collator(toTag(language))
  return Object.fromEntries(
    countries
      .map((code) => [`qx.core.country-${code}`, names.of(code)!])
      .sort(([, a], [, b]) => compare(a, b)),
  )
}
