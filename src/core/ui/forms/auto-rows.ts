import type { Directive } from 'vue'
import { getElementHeight } from '@/core/util/elements'

const defaultMaximum = 5

/** Grows a textarea with its content, up to the given number of rows. */
export const vQxAutoRows: Directive<HTMLTextAreaElement, number | string | undefined> = {
  mounted(area, { value }) {
    fit(area, value)
    area.addEventListener('input', () => fit(area, value))
  },
  // Also when code has set the text, for which no input event is fired.
  updated: (area, { value }) => fit(area, value),
}

function fit(area: HTMLTextAreaElement, maximum: unknown) {
  const rows = Math.min(neededRows(area), parseInt(String(maximum), 10) || defaultMaximum)
  if (rows !== area.rows) area.rows = rows
}

function neededRows(area: HTMLTextAreaElement): number {
  const { paddingTop, paddingBottom } = getComputedStyle(area)
  const padding = parseFloat(paddingTop) + parseFloat(paddingBottom)
  const height = getElementHeight(area) - padding
  if (height <= 0) return 1
  const { cssText } = area.style
  area.style.minHeight = '0'
  area.style.height = '1px'
  const textHeight = area.scrollHeight - padding
  area.style.cssText = cssText
  return Math.ceil(textHeight / (height / area.rows))
}
