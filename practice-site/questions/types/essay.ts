/*
 * Takes a free text as the answer, in a textarea while the question is open and as a read-only
 * block afterwards. The text travels with a second field that states its format, and both are
 * listed as fields so that they are saved together. Nothing here judges the text: the behaviour is
 * fixed to manual grading and the mark is set by hand.
 */
import { escape, html, raw, type Markup } from '../../html.ts'
import { questionText, type QuestionBase, type QuestionType, type View } from '../question-type.ts'

export interface EssayQuestion extends QuestionBase {
  format: 'editor' | 'plain' | 'monospaced'
  allowsAttachments?: boolean
}

/** 1 is HTML, 2 plain text. */
const formatNumber = (format: EssayQuestion['format']) => (format === 'editor' ? '1' : '2')

function answerField({ format }: EssayQuestion, view: View): Markup {
  const attributes = `id="${view.id('answer')}" name="${view.name('answer')}"`
  // The parser drops the first newline, which protects one that begins the answer.
  const text = `\n${escape(view.response.answer ?? '')}`
  return html`
    ${raw(`<textarea ${attributes} class="qtype_essay_${format}">${text}</textarea>`)}
    <input type="hidden" name="${view.name('answerformat')}" value="${formatNumber(format)}" />
  `
}

function finalAnswer({ format }: EssayQuestion, { response: { answer = '' } }: View): Markup {
  // The site's style sheet keeps the lines of a plain text.
  const text = format === 'editor' ? answer : escape(answer)
  return raw(`<div class="qtype_essay_${format} qtype_essay_response readonly">${text}</div>`)
}

export const essay: QuestionType<EssayQuestion> = {
  behaviour: () => 'manualgraded',
  fields: () => ['answer', 'answerformat'],

  render(question, view) {
    // Undefined or false unless attachments are allowed and the question is still open; the
    // attachments box around it is output either way.
    const fileManager =
      question.allowsAttachments &&
      !view.readonly &&
      html`
        <div id="filemanager-${view.id('attachments')}"><a href="#">Add a file</a></div>
      `
    return html`
      ${questionText(question.text)}
      <div class="ablock">
        <div class="answer">${(view.readonly ? finalAnswer : answerField)(question, view)}</div>
        <div class="attachments">${fileManager}</div>
      </div>
    `
  },

  // White space alone does not count as an answer, nor does a missing field.
  isComplete: (_, { answer }) => !!answer?.trim(),
  // A teacher gives the mark.
  grade: () => 0,
  rightResponse: ({ format }) => ({
    answer: 'Water moves through the membrane towards the stronger solution.',
    answerformat: formatNumber(format),
  }),
}
