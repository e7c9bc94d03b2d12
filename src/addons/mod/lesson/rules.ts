import { escapeHTML } from '@/core/text/markup'
import { extractUrlParams } from '@/core/util/urls'
import { LESSON_EOL, qxaModLessonTypeQuestion } from './constants'
import type { RetakeEnd, Submitted } from './engine/types'
import type { AccessInformation, LessonRecord, Timer } from './wire'

export function isLessonOffline(lesson: LessonRecord): boolean {
  return !!lesson.allowofflineattempts
}

export function isQuestionPage(type: number): boolean {
  return type === qxaModLessonTypeQuestion
}

export function isPasswordProtected({ preventaccessreasons = [] }: AccessInformation): boolean {
  return preventaccessreasons.some(({ reason }) => reason === 'passwordprotectedlesson')
}

/** Whether the password is all that keeps the user out. */
export function needsOnlyPassword(access: AccessInformation): boolean {
  return access.preventaccessreasons?.length === 1 && isPasswordProtected(access)
}

/** Whether the site has an unfinished retake that can be continued. */
export function leftDuringTimed(access: AccessInformation): boolean {
  const { lastpageseen, leftduringtimedsession } = access
  return !!lastpageseen && lastpageseen !== LESSON_EOL && !!leftduringtimedsession
}

/** What was typed, as HTML: a short answer, which is plain text, or an essay, which comes nested or flat. */
export function typedTexts({ answer, 'answer[text]': essay }: Submitted): unknown[] {
  return typeof answer === 'string' ? [escapeHTML(answer)] : [essay, Object(answer).text]
}

/** The page at which the review of a finished retake starts, if the site offers one. */
export function reviewPageOf({ data }: RetakeEnd): number | undefined {
  return parseInt(extractUrlParams(String(data.reviewlesson?.value ?? '')).pageid, 10) || undefined
}

/** The timer of the current retake, if that has one: the last timer may belong to the earlier retake. */
export function currentTimerOf(timers: Timer[], access: AccessInformation): Timer | undefined {
  const last = timers.at(-1)
  const isBegun = !access.attemptscount || leftDuringTimed(access)
  // Some sites do not say which timers are completed.
  const isOver = last?.completed ?? !isBegun
  return isOver ? undefined : last
}
