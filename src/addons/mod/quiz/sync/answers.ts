import {
  getQuestionSlotFromName,
  isExtraAnswer,
  removeQuestionPrefix,
  type Answers,
  type AnswerValue,
} from '@/core/components/question/answers'
import { getAllInputNamesFromHtml, getAnswersFromForm } from '@/core/components/question/form'
import type { SiteQuestion } from '@/core/components/question/wire'
import { isSameTitle } from '@/core/components/course/activity/sync/look-alikes'
import { escapeHTML } from '@/core/text/markup'
import { getContentsOfElement } from '@/core/util/elements'
import { parseInertly } from '@/core/util/inert'

export const sequenceCheck = ':sequencecheck'

/** Fields with the id of a draft area, to which the site copies an answer's files anew for each display. */
const draftArea = /^attachments$|:itemid$/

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

/** The texts that the user has typed, as HTML. Leaves out choices, whose values are numbers. */
export function textsOf(groups: AnswerGroups): string[] {
  return [...groups.values()].flatMap(({ answers }) => {
    const isHtml = Number(answers.answerformat) === 1
    const texts = Object.keys(answers)
      .filter((name) => /answer$/.test(name))
      .map((name) => String(answers[name]))
    return texts
      .filter((text) => /\p{L}/u.test(text))
      .map((text) => (isHtml ? text : escapeHTML(text)))
  })
}

/** The fields that name the files of an answer. */
export function areasOf({ answers }: AnswerGroup): string[] {
  return Object.keys(answers).filter((name) => draftArea.test(name))
}

/** Whether the answers have the question's current sequence check. The site refuses any other. */
export function isAtStepOf({ sequencecheck }: SiteQuestion, { answers }: AnswerGroup): boolean {
  return Number(sequencecheck) === Number(answers[sequenceCheck])
}

/** A copy of the group with the question's current sequence check and draft areas, as the site requires. */
export function atStepOf(question: SiteQuestion, group: AnswerGroup): AnswerGroup {
  const { prefix, answers } = group
  const check = question.sequencecheck ?? answers[sequenceCheck]
  const current: Answers = { ...answers, [sequenceCheck]: check }
  const areas = areasOf(group)
  const shown = areas.length ? getAnswersFromForm(parseInertly(question.html)) : {}
  for (const name of areas) current[name] = shown[prefix + name] ?? answers[name]
  return { prefix, answers: current }
}

/**
 * Whether the question's sequence check has grown only because of one of these submissions, whose reply
 * was lost. Answers with the old sequence check are then still valid.
 */
export function isOwnStep(question: SiteQuestion, submissions: Answers[]): boolean {
  return submissions.some((submission) => {
    const sent = classifyAnswersInQuestions(submission).get(question.slot)
    const isNextStep = Number(question.sequencecheck) === Number(sent?.answers[sequenceCheck]) + 1
    return !!sent && isNextStep && pairFields(question, sent).every(([a, b]) => a === b)
  })
}

/**
 * Whether the questions show every answer of a submission. Other than essays, answers without a form field
 * are not compared.
 */
export function showsSubmission(questions: SiteQuestion[], submission: Answers): boolean {
  const groups = classifyAnswersInQuestions(submission)
  return questions.every((question) => {
    const sent = groups.get(question.slot)
    if (!sent) return true
    const pairs = pairFields(question, sent)
    return pairs.every(([given, shown]) => given === shown) && showsEssay(question, sent)
  })
}

/** Whether a question shows this essay. A review shows an essay as text, not in a form field. */
function showsEssay({ html }: SiteQuestion, { answers: { answer } }: AnswerGroup): boolean {
  const text = getContentsOfElement(parseInertly(html), '.qtype_essay_response')
  return text === undefined || answer === undefined || isSameTitle(text, String(answer))
}

/** For each form field in the question's markup, the value that was sent and the value that it shows. */
function pairFields({ html }: SiteQuestion, { prefix, answers }: AnswerGroup): string[][] {
  const shown = getAnswersFromForm(parseInertly(html))
  const fields = getAllInputNamesFromHtml(html)
  return Object.keys(answers)
    .filter((name) => !isExtraAnswer(name) && !draftArea.test(name) && Object.hasOwn(fields, name))
    .map((name) => [normalise(answers[name]), normalise(shown[prefix + name])])
}

function normalise(value: AnswerValue = ''): string {
  if (typeof value === 'boolean') return value ? '1' : ''
  return String(value).replaceAll('\r', '').trim()
}
