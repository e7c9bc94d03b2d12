/** Formats a number with a language's decimal separator. */
export function formatFloat(number: number | string | null | undefined, separator: string): string {
  if (number === undefined || number === null) return ''
  return String(number).replace('.', () => separator)
}

/** Parses a number that the user typed: '' when the input is blank, false when it is no number. */
export function unformatFloat(text: unknown, separator: string): number | false | '' {
  if (text === undefined) return false
  const typed = text === null ? '' : String(text).trim()
  if (!typed) return ''
  const number = parseFloat(typed.replace(' ', '').replace(separator, '.'))
  return Number.isNaN(number) ? false : number
}

/**
 * A typed number as sites and programs read it: "1 000,5" and "1.000,5" become "1000.5". Where commas group
 * the digits, "1,000" becomes "1000".
 */
export function toPlainNumber(text: string, commasGroup = false): string {
  const plain = toASCII(text.replace(/\s/g, ''))
  if (/^[-+]?[1-9]\d{0,2}(\.\d{3})+,\d*$/.test(plain))
    return plain.replaceAll('.', '').replace(',', '.')
  const isGrouped = commasGroup && /^[-+]?[1-9]\d{0,2}(,\d{3})+(\.\d*)?$/.test(plain)
  return isGrouped ? plain.replaceAll(',', '') : plain.replace(',', '.')
}

/** Converts what Arabic and Persian keyboards type, and the full-width characters of CJK input methods. */
export function toASCII(text: string): string {
  return text
    .replace(/[٠-٩۰-۹]/g, (digit) => String(digit.charCodeAt(0) & 15))
    .replaceAll('٬', '')
    .replace('٫', '.')
    .replace(/[！-～]/g, (wide) => String.fromCharCode(wide.charCodeAt(0) - 0xfee0))
    .replace(/[−ー](?=[\d.])/g, '-')
}

/** Rounds half up. Shifting the exponent in a string avoids float error, so 1.005 becomes 1.01. */
export function roundToDecimals(number: number | string | null | undefined, decimals = 2): number {
  return shift(Math.round(shift(parseFloat(String(number)), decimals)), -decimals)
}

/** `shown`, the number in a text of the gradebook, or `exact` if that text only rounds it. */
export function unrounded<N extends number | undefined>(text: unknown, shown: N, exact?: number) {
  const decimals = String(text).trim().split(/[.,]/)[1]?.length ?? 0
  return exact !== undefined && roundToDecimals(exact, decimals) === shown ? exact : shown
}

function shift(number: number, places: number): number {
  const [digits, exponent = '0'] = String(number).split('e')
  return Number(`${digits}e${Number(exponent) + places}`)
}

/** A CSS length; a bare number means pixels. */
export function formatPixelsSize(size: unknown): string {
  const text = String(size)
  if (text.includes('px') || text.includes('%')) return text
  const pixels = parseInt(text, 10)
  return Number.isNaN(pixels) ? '' : `${pixels}px`
}
