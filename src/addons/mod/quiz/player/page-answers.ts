import { noSlot, type Answers } from '@/core/components/question/answers'
import { getAnswersFromForm, loadLocalAnswersInHtml } from '@/core/components/question/form'
import { parseInertly } from '@/core/util/inert'
import {
  classifyAnswersInQuestions,
  extractAnswersFromQuestions,
  sequenceCheck,
  type AnswerGroups,
} from '../sync/answers'
import type { QuizQuestion } from '../wire'

const seenField = '-seen'

/**
 * Tells which questions of a page its user has answered since it was opened. Only their answers are saved:
 * the others may be older than what another window or device has saved meanwhile.
 */
export class PageAnswers {
  /** What the page showed, by slot. */
  readonly #shown = new Map<number, Answers>()
  /** The slots of changed answers, even if changed back: the answer in between may have been saved. */
  readonly #changed = new Set<number>()
  #form: AnswerGroups = new Map()

  /**
   * `waiting` are the answers on the device, which the page shows in place of the site's. `isAutoSaved` tells
   * which answers the site has only as an auto-save: they are sent again even if nobody changes them.
   */
  constructor(
    questions: QuizQuestion[] = [],
    waiting: AnswerGroups = new Map(),
    isAutoSaved: (question: QuizQuestion, answers: Answers) => boolean = () => false,
  ) {
    for (const question of questions) {
      const shown = { ...question, localAnswers: waiting.get(question.slot)?.answers }
      loadLocalAnswersInHtml(shown)
      const answers = answersShownIn(shown)
      this.#shown.set(question.slot, answers)
      if (isAutoSaved(question, answers)) this.#changed.add(question.slot)
      // The "seen" field of an information item never changes, but the site has to get it once.
      if (question.state === 'todo') delete answers[seenField]
    }
  }

  /** Picks the answers that have to be saved, and those of the `needed` question. */
  pick(form: Answers, needed?: number): Answers {
    this.#form = classifyAnswersInQuestions(form)
    // Fields that a teacher has put into a question's text answer nothing.
    this.#form.delete(noSlot)
    for (const [slot, group] of this.#form) {
      const shown = this.#shown.get(slot)
      if (!shown || hasChanged(shown, group.answers)) this.#changed.add(slot)
      // Fields that are not rendered, such as the files of an essay, keep their value.
      group.answers = { ...shown, ...group.answers }
    }
    const isDue = ([slot]: [number, unknown]) => slot === needed || this.#changed.has(slot)
    return extractAnswersFromQuestions(new Map([...this.#form].filter(isDue)))
  }

  /** Leaves a question's answer unsaved until the user changes it again. */
  leaveUnsaved(slot: number) {
    this.#shown.set(slot, { ...this.#form.get(slot)?.answers })
    this.#changed.delete(slot)
  }
}

/** What the fields of a question hold. */
export function answersShownIn({ html, slot }: QuizQuestion): Answers {
  const groups = classifyAnswersInQuestions(getAnswersFromForm(parseInertly(html)))
  return { ...groups.get(slot)?.answers }
}

/** Whether the answers differ from those that were shown. Ignores fields that the form does not have. */
function hasChanged(shown: Answers, answers: Answers): boolean {
  return Object.entries(answers).some(
    ([name, value]) => name !== sequenceCheck && String(value) !== String(shown[name] ?? ''),
  )
}
