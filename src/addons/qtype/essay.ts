import type { Answers } from '@/core/components/question/answers'
import type { Verdict } from '@/core/components/question/delegate'
import { getQuestionAttachmentsFromHtml } from '@/core/components/question/extract'
import { toField } from '@/core/components/question/markup'
import type { Question } from '@/core/components/question/types'
import { formatHtmlLines } from '@/core/text/markup'
import { getContentsOfElement } from '@/core/util/elements'
import { parseInertly } from '@/core/util/inert'
import { SingleFieldType } from './type'

const htmlFormat = '1'

/** Reads an essay's HTML. Without a `textarea` it cannot be edited, and has `answer` and `attachments`. */
export function readEssay({ html }: Question) {
  const root = parseInertly(html)
  const field = root.querySelector<HTMLTextAreaElement>('textarea[name*=_answer]')
  // A select if the site offers several formats.
  const format = root.querySelector<HTMLInputElement>('[name*=answerformat]')
  const isMonospaced = !!root.querySelector('.qtype_essay_monospaced')
  const isHtml = !format || format.value === htmlFormat
  return {
    text: getContentsOfElement(root, '.qtext'),
    allowsAttachments: !!root.querySelector('div[id*=filemanager]'),
    isMonospaced,
    /** Markdown, too, is edited as plain text. */
    isPlainText: isMonospaced || !isHtml || !!root.querySelector('.qtype_essay_plain'),
    textarea: field ? { id: field.id, name: field.name, text: field.value } : undefined,
    formatInput: format ? toField(format) : undefined,
    answer: getContentsOfElement(root, '.qtype_essay_response'),
    attachments: getQuestionAttachmentsFromHtml(getContentsOfElement(root, '.attachments') ?? ''),
  }
}

export class EssayType extends SingleFieldType {
  readonly element = 'qxa-qtype-essay'
  readonly component = () => import('./ui/Essay.vue')

  getBehaviour(): string {
    return 'manualgraded'
  }

  /** Unknown if the essay can have attachments, which the application does not see. */
  override isCompleteResponse(question: Question, { answer }: Answers): Verdict {
    return readEssay(question).allowsAttachments ? -1 : !!answer
  }

  override isGradableResponse(): boolean {
    return false
  }

  getPreventSubmitMessage(question: Question): string | undefined {
    if (readEssay(question).allowsAttachments) return 'qx.question.errorattachmentsnotsupported'
    const hasDraftFiles = this.qx.$qxQuestionHelper.hasDraftFileUrls(question.html)
    return hasDraftFiles ? 'qx.question.errorinlinefilesnotsupported' : undefined
  }

  /** Turns the lines of an HTML essay into HTML if it was typed with the editor switched off. */
  async prepareAnswers(question: Question, answers: Answers): Promise<void> {
    const { textarea, isPlainText } = readEssay(question)
    if (!textarea || isPlainText || !answers[textarea.name]) return
    if (await this.qx.$qxUtil.isRichTextEditorEnabled()) return
    answers[textarea.name] = formatHtmlLines(String(answers[textarea.name]))
  }
}
