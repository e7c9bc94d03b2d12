/*
 * Reads the data behind the screens about one quiz attempt and shapes it for display. Both readers
 * fetch the quiz and the combined review options in parallel and derive from them, through
 * columnsOf, what may be shown of the grade. The attempt screen picks its attempt from the user's
 * list and then asks for permission to review and for feedback. The review screen loads the whole
 * review as well as the requested page, and passes the latter through summarise, which builds
 * titled lines and leaves the wording of marks and grade to describeGrade.
 */
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { qxFormatDate } from '@/core/ui/filters'
import { isGranted } from '@/core/util/failures'
import { removeElementFromHtml } from '@/core/util/html'
import { allPages } from '../constants'
import { columnsOf, type Grade } from '../grades'
import { toPageQuestion } from '../player/questions'
import { ATTEMPT_FINISHED, type AttemptReview, type QuizRecord } from '../wire'
import { readAttempts } from './overview'

/** The parameters of the screens about one attempt. */
export interface AttemptParams {
  courseid: number
  quizid: number
  attemptid: number
  page?: number
}

/** Seconds by which an attempt may exceed its time limit without counting as overdue. */
const overtimeTolerance = 60

/** All that the attempt screen shows. */
export async function readAttempt(qx: Services, { courseid, quizid, attemptid }: AttemptParams) {
  const { $qxaModQuiz: quizzes, $qxaModQuizHelper: helper } = qx
  const [quiz, attempts, options, access] = await Promise.all([
    quizzes.getQuizById(courseid, quizid),
    readAttempts(qx, quizid),
    quizzes.getCombinedReviewOptions(quizid),
    quizzes.getQuizAccessInformation(quizid),
  ])
  // The conversion lets an id that arrives as text pass the strict comparison.
  const attempt = attempts.find(({ id }) => id === Number(attemptid))
  if (!attempt) return Promise.reject()
  const columns = columnsOf(quiz, options)
  const row = helper.describeAttempt(quiz, columns, attempt)
  // Feedback needs all three: a column for it, a finished attempt and a review option that allows
  // it.
  const showsFeedback =
    columns.showFeedbackColumn && row.finished && options.someoptions.overallfeedback
  // These wait for the first batch because they depend on its access information and on the row.
  // Where the access rules out reviews, no review is requested. Failed feedback becomes an empty
  // text, so it cannot make the whole screen fail.
  const [canReview, feedback] = await Promise.all([
    // If the site cannot be asked, offers the review, which then shows the failure.
    access.canreviewmyattempts &&
      isGranted(quizzes.getAttemptReview(attempt.id)).catch(
        ignore('ask for the review', () => true),
      ),
    showsFeedback && row.rescaledGrade !== undefined
      ? quizzes
          .getFeedbackForGrade(quizid, row.rescaledGrade)
          .catch(ignore('read the feedback', () => ''))
      : '',
  ])
  return { quiz, ...row, canReview, feedback }
}

/** One page of a review, or all of them, and the whole attempt's questions as table of contents. */
export async function readReview(qx: Services, params: AttemptParams, page: number) {
  const { $qxaModQuiz: quizzes } = qx
  // One promise serves both entries below, so showing all pages costs a single review request
  // instead of two.
  const reading = quizzes.getAttemptReview(params.attemptid)
  const [quiz, options, whole, review] = await Promise.all([
    quizzes.getQuizById(params.courseid, params.quizid),
    quizzes.getCombinedReviewOptions(params.quizid),
    reading,
    page === allPages ? reading : quizzes.getAttemptReview(params.attemptid, page),
  ])
  // Pages count from 0, so a last question on page 2 gives numPages 3, and a review without
  // questions gives 0. The count comes from the whole review, since a single page would not reveal
  // the last one.
  return {
    quiz,
    page,
    attempt: review.attempt,
    toc: whole.questions,
    numPages: (whole.questions.at(-1)?.page ?? -1) + 1,
    questions: review.questions.map((question) => toPageQuestion(quiz, question)),
    summary: summarise(qx, quiz, review, columnsOf(quiz, options).showGradeColumn),
  }
}

/** The lines above a review; `content` is HTML. */
export function summarise(
  qx: Services,
  quiz: QuizRecord,
  review: AttemptReview,
  showsGrade: boolean,
): { title: string; content: string }[] {
  const { $qxaModQuizHelper: helper, $qxUtil: util } = qx
  const { state, timestart, timefinish } = review.attempt
  const date = (seconds: number) => qxFormatDate(qx, seconds * 1000, 'dfmediumdate')
  // Each key names the text used as title. An entry whose content is false or empty yields no
  // line, which lets callers write a condition in place of a value.
  const lines = (texts: Record<string, string | false>) =>
    Object.entries(texts).flatMap(([key, content]) =>
      content ? [{ title: helper.text(key), content }] : [],
    )
  const opening = lines({
    startedon: date(timestart),
    attemptstate: helper.getAttemptReadableStateName(state),
  })
  // An unfinished attempt gets neither times of completion nor a grade, and its additional data is
  // left out too.
  if (state !== ATTEMPT_FINISHED) return opening

  const timeTaken = timefinish - timestart
  // With a limit of 300 seconds, 350 taken gives 50, which is tolerated, while 361 gives 61 and
  // adds the overdue line. Without a limit the result is 0 and the line stays away.
  const overTime = quiz.timelimit ? timeTaken - quiz.timelimit : 0
  const outcome = lines({
    completedon: date(timefinish),
    timetaken: timeTaken !== 0 && util.formatTimeInstant(timeTaken),
    overdue: overTime > overtimeTolerance && util.formatTimeInstant(overTime),
    ...(showsGrade && describeGrade(qx, quiz, review)),
  })
  const additional = (review.additionaldata ?? []).map(({ title, content }) => ({
    title,
    content: removeElementFromHtml(content, '.helptooltip'),
  }))
  return [...opening, ...outcome, ...additional]
}

/**
 * Returns entries for lines() in summarise, so a false value means that the line is dropped.
 */
function describeGrade(
  { $qxaModQuizHelper: helper }: Services,
  quiz: QuizRecord,
  { attempt, grade }: AttemptReview,
): Record<string, string | false> {
  // A grade of 0 is a real grade and goes on to be formatted.
  if (grade === null || grade === undefined) return { grade: helper.text('notyetgraded') }
  const outOf = (own: Grade, maximum: Grade) => ({
    grade: helper.formatGrade(own, quiz),
    maxgrade: helper.formatGrade(maximum, quiz),
  })
  // Taken from the raw marks, not from the rescaled grade: 7 of 8 marks give 87.5, rounded to 88.
  const percent = Math.round((Number(attempt.sumgrades) * 100) / Number(quiz.sumgrades))
  const gradeKey = quiz.grade === 100 ? 'outof' : 'outofpercent'
  // Marks appear when their maximum differs from that of the grade. If both are 10, the grade line
  // alone says everything.
  return {
    marks:
      quiz.grade !== quiz.sumgrades &&
      helper.text('outofshort', outOf(attempt.sumgrades, quiz.sumgrades)),
    grade: helper.text(gradeKey, { ...outOf(grade, quiz.grade), percent }),
  }
}
