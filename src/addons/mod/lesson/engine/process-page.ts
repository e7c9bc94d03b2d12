/*
 * Works out on the device what a submitted lesson page leads to. `processPage` gets a verdict from
 * `checkAnswer`, and `recordAttempt` turns it into the result to show and, when the submission
 * counts, a record. Attempt limits and feedback are laid over the verdict there, and the jump is
 * resolved into a page last. Nothing is stored here, so the caller has to keep the record and pass
 * the right number of `earlier` attempts.
 */
import { escapeHTML, replaceNewLines, toPlainText } from '@/core/text/markup'
import { LESSON_NEXTPAGE, LESSON_PAGE_BRANCHTABLE } from '../constants'
import type { Page, ProcessResult } from '../wire'
import { checkAnswer } from './check-answer'
import { getNewPageId } from './pages'
import { marks } from './short-answer'
import type { Question, Setting, Submitted, Verdict } from './types'

/** What is stored of a submitted page, besides its values. */
export interface Recorded {
  newpageid: number
  answerid: number
  correct: boolean
  userAnswer: unknown
}

export interface Outcome {
  result: ProcessResult
  /** Missing when the submission does not count. */
  record?: Recorded
}

/** Decides what a submitted page leads to. `earlier` counts the page's attempts in this retake. */
export function processPage(
  setting: Setting,
  question: Question,
  data: Submitted | undefined,
  earlier: number,
): Outcome {
  // A page without answers has nothing to check: it follows the `newpageid` of the submitted form
  // and yields no record.
  const { result, record }: Outcome = question.answers.length
    ? recordAttempt(setting, question.page, checkAnswer(setting, question, data), earlier)
    : { result: { nodefaultresponse: true, newpageid: Number(data?.newpageid) } }
  // Resolved only now, because a missing answer or a used-up limit may have replaced the verdict's
  // jump.
  const newpageid = getNewPageId(question.page, result.newpageid, setting.jumps)
  return { result: { ...result, newpageid }, record }
}

function recordAttempt(setting: Setting, page: Page, verdict: Verdict, earlier: number): Outcome {
  const { lesson, access, review, jumps, text } = setting
  // Keeps the jump of the answer itself, resolved before a limit can replace it in the result.
  const record: Recorded = {
    newpageid: getNewPageId(page, verdict.newpageid, jumps),
    answerid: verdict.answerid,
    correct: verdict.correctanswer,
    userAnswer: verdict.userresponse,
  }
  if (verdict.inmediatejump) {
    return { result: verdict, record: page.qtype === LESSON_PAGE_BRANCHTABLE ? record : undefined }
  }
  const result = { ...verdict, attemptsremaining: 0, maxattemptsreached: false }
  // An empty answer stays on the page and costs no attempt, as it returns no record.
  if (verdict.noanswer) {
    return { result: { ...result, newpageid: page.id, feedback: text('noanswer') } }
  }
  // Whoever manages the lesson gets feedback, but neither a limit nor a record.
  if (access.canmanage)
    return { result: { ...result, ...respond(setting, page, verdict, earlier) } }

  // A `maxattempts` of 0 means no limit; Infinity makes the comparisons below hold without a
  // special case.
  const limit = lesson.maxattempts || Infinity
  if (earlier >= limit) {
    const feedback = text('maximumnumberofattemptsreached')
    return { result: { ...result, maxattemptsreached: true, feedback, newpageid: LESSON_NEXTPAGE } }
  }
  // A submission that does not count leaves `count` at `earlier`. With 1 earlier attempt and a
  // limit of 3, one that counts makes it 2.
  const counts = !review && (!!lesson.retake || access.attemptscount === 0)
  const count = earlier + Number(counts)
  return {
    result: {
      ...result,
      ...applyLimit(verdict, count, limit),
      ...respond(setting, page, verdict, count),
    },
    record: counts ? record : undefined,
  }
}

/** Leads on from a page whose attempts are used up, even after a wrong answer that would stay there. */
function applyLimit(verdict: Verdict, count: number, limit: number): Partial<ProcessResult> {
  // Only a wrong answer with jump 0 is affected. With a limit of 3, the second attempt leaves 1
  // remaining and the third moves on. A limit of 1 moves on without reporting a maximum.
  if (verdict.correctanswer || verdict.newpageid || limit === Infinity) return {}
  if (count >= limit) return { newpageid: LESSON_NEXTPAGE, maxattemptsreached: limit > 1 }
  return limit > 1 ? { attemptsremaining: limit - count } : {}
}

/** Builds the feedback with the markup of the site's own, so that the player treats both alike. */
function respond(
  { lesson, text }: Setting,
  page: Page,
  verdict: Verdict,
  count: number,
): Partial<ProcessResult> {
  const { correctanswer, isessayquestion } = verdict
  // An ungraded essay is neither right nor wrong, so it gets no mark and no offer to retry.
  const isWrong = !correctanswer && !isessayquestion
  const offersRetry = lesson.review && isWrong
  if (!verdict.response && !lesson.feedback && !offersRetry) return { nodefaultresponse: true }

  const response = verdict.response || text(defaultResponseOf(verdict))
  const mark = correctanswer ? ' correct' : isWrong ? ' incorrect' : ''
  const retry = text(count === 1 ? 'firstwrong' : 'secondpluswrong')
  const feedback = [
    offersRetry ? `<div class="box feedback">${retry}</div>` : '',
    `<div class="box generalbox boxaligncenter">${page.contents}</div>`,
    `<div class="correctanswer generalbox"><em>${text('youranswer')}</em> : ${shownAnswer(verdict)}`,
    `<div class="box response${mark}">${response}</div></div>`,
  ]
  return { feedback: feedback.join('') }
}

function defaultResponseOf({ isessayquestion, correctanswer }: Verdict): string {
  if (isessayquestion) return 'defaultessayresponse'
  return correctanswer ? 'thatsthecorrectanswer' : 'thatsthewronganswer'
}

/** The answer to show. Removing its tags also decodes entities, so all but our `marks` is escaped again. */
function shownAnswer({ studentanswer, studentanswerformat }: Verdict): string {
  if (studentanswerformat) return String(studentanswer)
  // The capturing group keeps the marks in the split: a text with one marked word gives five
  // parts, with marks at 1 and 3.
  const parts = toPlainText(String(studentanswer)).split(marks)
  const html = parts.map((part, index) => (index % 2 ? part : escapeHTML(part))).join('')
  return replaceNewLines(html, '<br>')
}
