/*
 * Shows a text whose gaps are drop-down lists that all offer the same choices. A gap's place in
 * the text names its field (p1, p2 and so on), while the number in its brackets is the value of
 * the right choice.
 */
import { html } from '../../html.ts'
import { hiddenLabel, selectList } from '../controls.ts'
import {
  fillGaps,
  gapsOf,
  partRules,
  questionText,
  type QuestionBase,
  type QuestionType,
} from '../question-type.ts'

/** In the text, `[[2]]` is a gap whose right answer is the second choice. */
export interface GapSelectQuestion extends QuestionBase {
  choices: string[]
}

export const gapSelect: QuestionType<GapSelectQuestion> = {
  ...partRules(({ text }: GapSelectQuestion) =>
    Object.fromEntries(gapsOf(text).map((right, index) => [`p${index + 1}`, String(right)])),
  ),

  render({ text, choices }, view) {
    // The values count from 1 to agree with the numbers in the gaps; the empty value stands for no
    // choice.
    const options = [['', 'Choose...'], ...choices.map((text, index) => [`${index + 1}`, text])]
    const withGaps = fillGaps(text, (right, place) => {
      const field = `p${place}`
      const fraction = Number(view.response[field] === String(right))
      const label = hiddenLabel(view, field, `Blank ${place}`)
      const list = selectList(view, field, options, view.mark(fraction))
      return html`
        <span class="control">${label}${list}${view.icon(fraction)}</span>
      `
    })
    return questionText(withGaps)
  },

  rightAnswer: ({ text, choices }) =>
    gapsOf(text)
      .map((right) => choices[right - 1])
      .join(', '),
}
