/*
 * Chooses the notices shown around lesson pages, from the setting and the grade so far. The lists
 * are written with conditions that give false for a notice that does not apply, and `toMessages`
 * drops those before the caller sees them.
 */
import { LESSON_CLUSTERJUMP, LESSON_UNSEENBRANCHPAGE } from '../constants'
import type { Message, ProcessResult } from '../wire'
import { isGraded, scaledGrade } from './grade'
import type { Grade, Jumps, Setting } from './types'

const toMessages = (texts: (string | false)[]): Message[] =>
  texts.flatMap((message) => (message ? { message } : []))

/** Whether the lesson has jumps that depend on earlier attempts. The site records none for teachers. */
function lessonDisplayTeacherWarning(jumps: Jumps = {}): boolean {
  return Object.values(jumps).some(
    (ofPage) => LESSON_CLUSTERJUMP in ofPage || LESSON_UNSEENBRANCHPAGE in ofPage,
  )
}

function teacherWarnings({ lesson, access, jumps, text }: Setting) {
  // Users who cannot manage the lesson get no warnings, so the other texts can share one list with
  // these.
  if (!access.canmanage) return []
  const names = { cluster: text('clusterjump'), unseen: text('unseenpageinbranch') }
  return [
    lessonDisplayTeacherWarning(jumps) && text('teacherjumpwarning', names),
    !!lesson.timelimit && text('teachertimerwarning'),
  ]
}

export function getPageProcessMessages(setting: Setting, result: ProcessResult): Message[] {
  const { lesson, review, text } = setting
  const { attemptsremaining = 0 } = result
  return toMessages([
    ...teacherWarnings(setting),
    attemptsremaining > 0 &&
      !!lesson.review &&
      !review &&
      text('attemptsremaining', attemptsremaining),
  ])
}

/** The messages above a page. `grade` is given on pages where students are told their score so far. */
export function getPageViewMessages(setting: Setting, grade?: Grade): Message[] {
  const { lesson, review, text } = setting
  // Without a score to tell, only the teacher warnings remain, here with the one about the timer
  // first.
  if (!grade?.attempts) return toMessages(teacherWarnings(setting).reverse())
  // The score is told only where no other retake can follow and the student is not reviewing.
  const isFinal = !review && !lesson.retake
  return toMessages([
    tooFewQuestionsNotice(setting, grade),
    isFinal && text('numberofcorrectanswers', grade.earned),
    isFinal && isGraded(lesson) && text('yourcurrentgradeisoutof', scaledGrade(lesson, grade)),
  ])
}

export function tooFewQuestionsNotice({ lesson, text }: Setting, { nquestions }: Grade) {
  const { minquestions = 0 } = lesson
  // The result is false once enough questions were viewed, so callers can use it as a condition
  // too.
  return (
    nquestions < minquestions && text('numberofpagesviewednotice', { nquestions, minquestions })
  )
}

export function getOngoingScoreMessage({ lesson, text }: Setting, grade: Grade): string {
  // Custom lessons tell points out of the possible points, others right answers out of the counted
  // attempts.
  return lesson.custom
    ? text('ongoingcustom', { score: grade.earned, currenthigh: grade.total })
    : text('ongoingnormal', { correct: grade.earned, viewed: grade.attempts })
}
