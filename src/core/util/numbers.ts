import type { Services } from '@/kernel/services'

/** The number with the decimal separator of the current language. */
export function formatFloat(qx: Services, number: number | string | null | undefined): string {
  if (number === undefined || number === null) return ''
  return String(number).replace('.', () => decimalSeparator(qx))
}

/**
 * Reads a number that the user typed: false when there is none in the text, an empty text when
 * nothing was typed.
 */
export function unformatFloat(qx: Services, text: unknown): number | false | '' {
  if (text === undefined) return false
  const typed = text === null ? '' : String(text).trim()
  if (!typed) return ''
  const number = parseFloat(typed.replace(' ', '').replace(decimalSeparator(qx), '.'))
  return Number.isNaN(number) ? false : number
}

function decimalSeparator(qx: Services): string {
  return qx.$qxLang.instant('qx.core.decsep')
}

/** Halves go up. The digits are shifted as text, so that 1.005 becomes 1.01. */
export function roundToDecimals(number: number | string, decimals = 2): number {
  return shift(Math.round(shift(Number(number), decimals)), -decimals)
}

function shift(number: number, places: number): number {
  const [digits, exponent = '0'] = String(number).split('e')
  return Number(`${digits}e${Number(exponent) + places}`)
}

/** A size for a style: whole numbers are pixels. */
export function formatPixelsSize(size: unknown): string {
  const text = String(size)
  if (text.includes('px') || text.includes('%')) return text
  const pixels = parseInt(text, 10)
  return Number.isNaN(pixels) ? '' : `${pixels}px`
}
