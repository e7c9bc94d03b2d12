import {
  getQuestionSlotFromName,
  isExtraAnswer,
  removeQuestionPrefix,
  type Answers,
  type AnswerValue,
} from '@/core/components/question/answers'
import { getAllInputNamesFromHtml, getAnswersFromForm } from '@/core/components/question/form'
import type { SiteQuestion } from '@/core/components/question/wire'
import { parseInertly } from '@/core/util/inert'

export const sequenceCheck = ':sequencecheck'

/** One question's answers, by names without their prefix. */
export interface AnswerGroup {
  prefix: string
  answers: Answers
}

/** By slot; names without a question prefix go to slot -1. */
export type AnswerGroups = Map<number, AnswerGroup>

export function classifyAnswersInQuestions(answers: Answers): AnswerGroups {
  const groups: AnswerGroups = new Map()
  for (const [fullName, value] of Object.entries(answers)) {
    const slot = getQuestionSlotFromName(fullName)
    const name = removeQuestionPrefix(fullName)
    const prefix = fullName.slice(0, fullName.length - name.length)
    const group = groups.get(slot) ?? { prefix, answers: {} }
    group.answers[name] = value
    groups.set(slot, group)
  }
  return groups
}

export function extractAnswersFromQuestions(groups: AnswerGroups): Answers {
  return Object.fromEntries(
    [...groups.values()].flatMap(({ prefix, answers }) =>
      Object.entries(answers).map(([name, value]) => [prefix + name, value]),
    ),
  )
}

/** The group as an answer to the question's present step. */
export function atStepOf(question: SiteQuestion, { prefix, answers }: AnswerGroup): AnswerGroup {
  const check = question.sequencecheck ?? answers[sequenceCheck]
  return { prefix, answers: { ...answers, [sequenceCheck]: check } }
}

/**
 * Whether the question's last step on the site is one of the given submissions of this device, as
 * after a lost reply. Its answers are then not stale, although the sequence check has moved.
 */
export function isOwnStep(question: SiteQuestion, submissions: Answers[]): boolean {
  return submissions.some((submission) => {
    const sent = classifyAnswersInQuestions(submission).get(question.slot)
    const isNextStep = Number(question.sequencecheck) === Number(sent?.answers[sequenceCheck]) + 1
    return !!sent && isNextStep && pairFields(question, sent).every(([a, b]) => a === b)
  })
}

/** Whether the questions show this submission: some of its answers, and none that differs. */
export function showsSubmission(questions: SiteQuestion[], submission: Answers): boolean {
  const groups = classifyAnswersInQuestions(submission)
  const pairs = questions.flatMap((question) => {
    const sent = groups.get(question.slot)
    return sent ? pairFields(question, sent) : []
  })
  return pairs.some(([sent]) => sent) && pairs.every(([sent, shown]) => sent === shown)
}

/** What was sent and what the site shows, for each field that its markup has. */
function pairFields({ html }: SiteQuestion, { prefix, answers }: AnswerGroup): string[][] {
  const shown = getAnswersFromForm(parseInertly(html))
  const fields = getAllInputNamesFromHtml(html)
  return Object.keys(answers)
    .filter((name) => !isExtraAnswer(name) && Object.hasOwn(fields, name))
    .map((name) => [normalise(answers[name]), normalise(shown[prefix + name])])
}

function normalise(value: AnswerValue = ''): string {
  if (typeof value === 'boolean') return value ? '1' : ''
  return String(value).replaceAll('\r', '').trim()
}
