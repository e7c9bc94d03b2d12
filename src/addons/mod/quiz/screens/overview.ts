import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { findUnfinished, getLastFinishedAttemptFromList, type Attempt } from '../attempts'
import { columnsOf, gradebookGrade, resultOf, showsMarks } from '../grades'
import {
  ATTEMPT_OVERDUE,
  GRADEHIGHEST,
  type AttemptAccess,
  type QuizAccess,
  type QuizRecord,
} from '../wire'

export type Overview = Awaited<ReturnType<typeof readOverview>>
export type Results = Awaited<ReturnType<typeof readResults>>

interface Standing {
  quiz: QuizRecord
  access: QuizAccess
  /** Whether the user may begin a new attempt. */
  next: AttemptAccess
  attempts: Attempt[]
}

/** All that the index screen shows. `hasFinished` is for the load right after an attempt was submitted. */
export async function readOverview(qx: Services, quiz: QuizRecord, hasFinished = false) {
  const { $qxaModQuiz: quizzes } = qx
  const [access, next, attempts, types, syncTime] = await Promise.all([
    quizzes.getQuizAccessInformation(quiz.id),
    quizzes.getAttemptAccessInformation(quiz.id, 0),
    readAttempts(qx, quiz.id, hasFinished),
    // Not essential: the player also tells which questions it cannot show.
    quizzes.getQuizRequiredQtypes(quiz.id).catch(ignore('read the question types', () => [])),
    qx.$qxaModQuizSync.getSyncTime(quiz.id),
  ])
  const standing = { quiz, access, next, attempts }
  const unsupported = findUnsupported(qx, standing, types)
  const isSupported = !unsupported.length && !!quiz.preferredbehaviour
  // An attempt can be continued even if its results cannot be read.
  const results = attempts.length
    ? await readResults(qx, standing).catch(ignore('read the results', () => 'unread' as const))
    : undefined
  return { ...standing, ...chooseButton(standing, isSupported), unsupported, results, syncTime }
}

/** The user's attempts. Only the rows of overdue ones show when they end, which takes a call for each. */
export async function readAttempts(
  qx: Services,
  quizId: number,
  hasFinished = false,
): Promise<Attempt[]> {
  const { $qxaModQuiz: quizzes, $qxaModQuizOffline: offline } = qx
  // From a slow site, reads take cached answers, and the list would still offer to continue that attempt.
  const newest = hasFinished
    ? await quizzes
        .getUserAttempts(quizId, { cache: 'never' })
        .catch(ignore('read the finished attempt'))
    : undefined
  const listed = newest ?? (await quizzes.getUserAttempts(quizId))
  const attempts = await offline.loadFinishedOfflineData(listed)
  const read = (attempt: Attempt) =>
    quizzes.withEndTime(attempt).catch(ignore('read when the attempt ends', () => attempt))
  return Promise.all(
    attempts.map((attempt) => (attempt.state === ATTEMPT_OVERDUE ? read(attempt) : attempt)),
  )
}

/** What keeps the quiz from being attempted in the application: language keys, each with its names. */
function findUnsupported(qx: Services, { quiz, access }: Standing, types: string[]) {
  const { $qxaModQuiz: quizzes, $qxQuestionBehaviourDelegate: behaviours } = qx
  const behaviour = quiz.preferredbehaviour
  return Object.entries({
    errorquestionsnotsupported: quizzes.getUnsupportedQuestions(types),
    errorrulesnotsupported: quizzes.getUnsupportedRules(access.activerulenames),
    errorbehaviournotsupported:
      behaviour && !behaviours.isBehaviourSupported(behaviour) ? [behaviour] : [],
  }).filter(([, names]) => names.length)
}

function hasMoreAttempts({ attempts, next }: Standing): boolean {
  return !!findUnfinished(attempts) || !next.isfinished
}

/** The language key of the main button, if there is one, and the reasons that stand in its way. */
export function chooseButton(standing: Standing, isSupported: boolean) {
  const { quiz, access, next, attempts } = standing
  const none = (preventMessages: string[] = []) => ({ buttonText: '', preventMessages })
  const continues = !!findUnfinished(attempts)
  if (quiz.hasquestions === 0 || (!access.canattempt && !access.canpreview)) return none()
  if (access.canattempt && !continues && next.preventnewattemptreasons.length) {
    return none(next.preventnewattemptreasons)
  }
  const preventMessages = access.preventaccessreasons
  const isPrevented = access.canattempt && preventMessages.length > 0
  if (isPrevented || !isSupported || !hasMoreAttempts(standing)) return none(preventMessages)
  if (!access.canattempt) {
    return { buttonText: continues ? 'continuepreview' : 'previewquiznow', preventMessages }
  }
  const start = attempts.length ? 'reattemptquiz' : 'attemptquiznow'
  return { buttonText: continues ? 'continueattemptquiz' : start, preventMessages }
}

/** The table of attempts and, when it may be shown, the overall result. */
async function readResults(qx: Services, standing: Standing) {
  const { $qxaModQuiz: quizzes, $qxaModQuizHelper: helper } = qx
  const { quiz, attempts } = standing
  const [options, best, item] = await Promise.all([
    quizzes.getCombinedReviewOptions(quiz.id),
    quizzes.getUserBestGrade(quiz.id),
    quizzes.getGradeFromGradebook(quiz).catch(ignore('read the gradebook')),
  ])
  const grade = gradebookGrade(item, best)
  const columns = columnsOf(quiz, options)
  const overallStats = !!getLastFinishedAttemptFromList(attempts) && showsMarks(options.alloptions)
  const highlights = overallStats && quiz.grademethod === GRADEHIGHEST && attempts.length > 1
  const rows = attempts.map((attempt) =>
    helper.describeAttempt(quiz, columns, attempt, highlights ? grade : undefined),
  )
  if (!columns.showGradeColumn || !best.hasgrade || grade === undefined) return { columns, rows }

  const { grade: shown, gradeOverridden } = resultOf(quiz, grade, best.grade)
  const result = {
    gradeResult: overallStats ? describeResult(qx, standing, shown) : '',
    gradeOverridden,
    gradebookFeedback: item?.feedback,
    overallFeedback: columns.showFeedbackColumn
      ? await quizzes
          .getFeedbackForGrade(quiz.id, grade)
          .catch(ignore('read the feedback', () => ''))
      : '',
  }
  return { columns, rows, result: Object.values(result).some(Boolean) ? result : undefined }
}

function describeResult({ $qxaModQuizHelper: helper }: Services, standing: Standing, own?: number) {
  const { quiz } = standing
  const [grade, maxgrade] = [own, quiz.grade].map((each) => helper.formatGrade(each, quiz))
  if (!hasMoreAttempts(standing)) {
    return helper.text('yourfinalgradeis', helper.text('outofshort', { grade, maxgrade }))
  }
  const method = helper.getQuizGradeMethod(quiz)
  return helper.text('gradesofar', { method, mygrade: grade, quizgrade: maxgrade })
}
