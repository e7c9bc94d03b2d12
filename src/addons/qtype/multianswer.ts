import { getBasicAnswers, type Answers, type AnswerValue } from '@/core/components/question/answers'
import { getAllInputNamesFromHtml } from '@/core/components/question/form'
import type { Question } from '@/core/components/question/types'
import { MultiPartType } from './type'

/** Embedded answers: a text with fields of several kinds in it. An unticked box counts as answered. */
export class MultianswerType extends MultiPartType {
  readonly element = 'qxa-qtype-multianswer'
  readonly component = () => import('./ui/Multianswer.vue')

  override isCompleteResponse({ html }: Question, answers: Answers): boolean {
    const names = Object.keys(getBasicAnswers(getAllInputNamesFromHtml(html)))
    return names.every((name) => (answers[name] ?? '') !== '')
  }

  override isGradableResponse(_question: Question, answers: Answers): boolean {
    return Object.values(answers).some((value) => value || value === false)
  }

  /** For this type, the site can record one step more than the device has, although nothing was answered. */
  validateSequenceCheck({ sequencecheck, state }: Question, offlineCheck?: AnswerValue): boolean {
    const [online, offline] = [Number(sequencecheck), Number(offlineCheck)]
    return online === offline || (online === 2 && offline === 1 && state === 'todo')
  }
}
