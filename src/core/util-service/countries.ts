import type { Services } from '@/kernel/services'

const keyPrefix = 'qx.core.country-'

/** The country's name in the current language, or the code when it has none. */
export function getCountryName(qx: Services, code: string): string {
  const key = keyPrefix + code
  const name = qx.$qxLang.instant(key)
  return name === key ? code : name
}

/** The names of all countries by code. */
export function getCountryList(qx: Services): Record<string, string> {
  const keys = qx.$qxLang.getKeys(keyPrefix)
  return Object.fromEntries(
    keys.map((key) => [key.slice(keyPrefix.length), qx.$qxLang.instant(key)]),
  )
}
