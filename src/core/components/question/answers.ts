import { sameAtKeyMissingIsBlank } from '@/core/util/records'

/** A checkbox gives a boolean. */
export type AnswerValue = string | number | boolean

/** Values by field name. */
export type Answers = Record<string, AnswerValue>

/** The site names a field like "q188:3_answer": usage 188, slot 3. */
const questionPrefix = /q\d+:(\d+)_/

/** Stands for the slot of a name without prefix. */
export const noSlot = -1

export function getQuestionSlotFromName(name: string | undefined): number {
  return Number(name?.match(questionPrefix)?.[1] ?? noSlot)
}

export function removeQuestionPrefix(name: string | undefined): string {
  return name?.replace(questionPrefix, '') ?? ''
}

/** Whether a field belongs to the behaviour ("-certainty") or the engine (":sequencecheck"). */
export function isExtraAnswer(name: string): boolean {
  return /^[-:]/.test(removeQuestionPrefix(name))
}

/** The answers to the question type's own fields. */
export function getBasicAnswers(answers: Answers): Answers {
  return Object.fromEntries(Object.entries(answers).filter(([name]) => !isExtraAnswer(name)))
}

/** Whether the basic answers are the same; a missing one counts as empty. */
export function compareAllAnswers(prevAnswers: Answers, newAnswers: Answers): boolean {
  return Object.keys(getBasicAnswers({ ...prevAnswers, ...newAnswers })).every((name) =>
    sameAtKeyMissingIsBlank(prevAnswers, newAnswers, name),
  )
}

export function convertAnswersArrayToObject(
  answers: { name: string; value: AnswerValue }[],
  removePrefix = false,
): Answers {
  return Object.fromEntries(
    answers.map(({ name, value }) => [removePrefix ? removeQuestionPrefix(name) : name, value]),
  )
}
