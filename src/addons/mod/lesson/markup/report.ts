import { parseInertly } from '@/core/util/inert'
import type { AnswerPage } from '../wire'

/** One answer in the report of a retake. `content` is the cell's HTML without its control. */
export interface AnswerCell {
  content?: string
  buttonText?: string
  isCheckbox?: boolean
  checked?: boolean
  highlight?: boolean
  isText?: boolean
  isSelect?: boolean
  value?: string
}

const isSet = (value: unknown) => !!value && value !== '0'

function answerPageIsQuestion({ answerdata }: AnswerPage): boolean {
  return isSet(answerdata?.score) || !!answerdata?.answers?.some(([, remark]) => isSet(remark))
}

/** The site names the type in its own language, which need not be that of `contentTypeName`. */
function answerPageIsContent(page: AnswerPage, contentTypeName: string): boolean {
  if (page.qtype === contentTypeName) return true
  const firstCell = page.answerdata?.answers?.[0]?.[0] ?? ''
  return (
    !answerPageIsQuestion(page) && !!parseInertly(firstCell).querySelector('input[type="button"]')
  )
}

export function readAnswers(page: AnswerPage, contentTypeName: string) {
  const read = cellReaderOf(page, contentTypeName)
  return (page.answerdata?.answers ?? []).map(([html, remark]) => ({ ...read(html), remark }))
}

function cellReaderOf(page: AnswerPage, contentTypeName: string): (html: string) => AnswerCell {
  if (answerPageIsContent(page, contentTypeName)) return getContentPageAnswerDataFromHtml
  return answerPageIsQuestion(page) ? getQuestionPageAnswerDataFromHtml : (content) => ({ content })
}

function getContentPageAnswerDataFromHtml(html: string): AnswerCell {
  const root = parseInertly(html)
  const button = root.querySelector<HTMLInputElement>('input[type="button"]')
  return { buttonText: button?.value, content: htmlWithout(root, button) }
}

function getQuestionPageAnswerDataFromHtml(html: string): AnswerCell {
  const root = parseInertly(html)
  const box = root.querySelector<HTMLInputElement>('input[type="checkbox"][name*="answer"]')
  if (box) {
    const highlight = !!root.querySelector('.highlight')
    return { isCheckbox: true, checked: box.checked, highlight, content: htmlWithout(root, box) }
  }
  const input = root.querySelector<HTMLInputElement>('input[type="number"], input[type="text"]')
  if (input) return { isText: true, value: input.value }
  const select = root.querySelector('select')
  return select
    ? { isSelect: true, value: select.value, content: htmlWithout(root, select) }
    : { content: html }
}

function htmlWithout(root: Element, control: Element | null): string {
  control?.remove()
  return root.innerHTML.trim()
}
