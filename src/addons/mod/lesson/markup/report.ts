/*
 * Recognises the kind of answer in a report cell by the first control that matches, tried in the
 * order button, checkbox, text or number input, drop-down.
 */
import { parseInertly } from '@/core/util/inert'

/** One answer in the report of a retake. `content` is the cell's HTML without its control. */
export interface AnswerCell {
  content?: string
  buttonText?: string
  isCheckbox?: boolean
  checked?: boolean
  highlight?: boolean
  value?: string
}

export function readAnswerCell(html: string): AnswerCell {
  const root = parseInertly(html)
  const button = root.querySelector<HTMLInputElement>('input[type="button"]')
  if (button) return { buttonText: button.value, content: htmlWithout(root, button) }
  const box = root.querySelector<HTMLInputElement>('input[type="checkbox"][name*="answer"]')
  if (box) {
    const highlight = !!root.querySelector('.highlight')
    return { isCheckbox: true, checked: box.checked, highlight, content: htmlWithout(root, box) }
  }
  const input = root.querySelector<HTMLInputElement>('input[type="number"], input[type="text"]')
  // Such a cell is told by its value alone, without `content`.
  if (input) return { value: input.value }
  const select = root.querySelector('select')
  // Without a control the HTML is passed on unchanged, not even trimmed.
  return select ? { value: select.value, content: htmlWithout(root, select) } : { content: html }
}

/**
 * Takes the control out of the parsed tree itself, so `root` no longer contains it afterwards.
 */
function htmlWithout(root: Element, control: Element): string {
  control.remove()
  return root.innerHTML.trim()
}
