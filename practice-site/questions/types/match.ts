/*
 * Shows a table with a drop-down list of all answers beside each stem. A row's value is the
 * answer's position in the sorted list from answersOf, so rendering and grading must both use that
 * list.
 */
import { html, raw } from '../../html.ts'
import { hiddenLabel, selectList } from '../controls.ts'
import {
  partRules,
  questionText,
  type QuestionBase,
  type QuestionType,
  type Response,
} from '../question-type.ts'

export interface MatchQuestion extends QuestionBase {
  pairs: [stem: string, answer: string][]
  distractors?: string[]
}

/** Sorted, so that their order gives nothing away. Their values count from 1. */
function answersOf({ pairs, distractors = [] }: MatchQuestion): string[] {
  // The set lists an answer once even if two stems share it, and both rows then have the same
  // right value.
  return [...new Set([...pairs.map(([, answer]) => answer), ...distractors])].sort()
}

function rightResponse(question: MatchQuestion): Response {
  // With the answers "root" and "leaf" and the distractor "stem", the sorted list is leaf, root,
  // stem; sub0 is then "2" and sub1 "1".
  const answers = answersOf(question)
  return Object.fromEntries(
    question.pairs.map(([, answer], index) => [`sub${index}`, String(answers.indexOf(answer) + 1)]),
  )
}

export const match: QuestionType<MatchQuestion> = {
  ...partRules(rightResponse),

  render(question, view) {
    const right = rightResponse(question)
    // The prompt takes position 0, which moves the first answer to 1.
    const options = ['Choose...', ...answersOf(question)].map((text, value) => [`${value}`, text])
    const rows = question.pairs.map(([stem], index) => {
      const field = `sub${index}`
      const fraction = Number(view.response[field] === right[field])
      return html`
        <tr>
          <td class="text">${raw(stem)}</td>
          <td class="control ${view.mark(fraction)}">
            ${hiddenLabel(view, field, `Answer ${index + 1}`)} ${selectList(view, field, options)}
            ${view.icon(fraction)}
          </td>
        </tr>
      `
    })
    return html`
      ${questionText(question.text)}
      <div class="ablock">
        <table class="answer">${rows}</table>
      </div>
    `
  },

  rightAnswer: ({ pairs }) => pairs.map((pair) => pair.join(' → ')).join(', '),
}

export const randomMatch: QuestionType<MatchQuestion> = { ...match, behaviour: undefined }
