/*
 * Evaluates submitted feedback for three reports: totals per item, single responses, and students
 * who have not answered. Each one checks the caller's right first, then narrows the people to a
 * group, and only then counts or pages. Answers are stored as raw values and become readable only
 * here, on the way out.
 */
import { MODE_RESPONSETIME, tooFewResponses } from '../../../src/addons/mod/feedback/wire.ts'
import { define, type Call, type Functions } from '../../functions/define.ts'
import { escape } from '../../html.ts'
import { int, optional } from '../../parameters.ts'
import { findAuthor, fullName, pageOf } from '../../records.ts'
import { openWith } from './access.ts'
import type { Item, Submission } from './content.ts'
import { choicesOf, describeItem, hasChoices, hasValue, textsOf } from './items.ts'

const pageSize = 10
/** Fewer anonymous responses in a group would give their authors away. */
const minAnonymousResponses = 2

const byGroup = { feedbackid: int, groupid: optional(int, 0) }
const byPage = { ...byGroup, page: optional(int, 0) }

function inGroup<T extends { userid: number }>({ state }: Call, groupid: number, all: T[]): T[] {
  // Group 0 stands for everybody, while an unknown group has no members and so gives an empty
  // result.
  const members = state.groups.find(({ id }) => id === groupid)?.members ?? []
  return all.filter(({ userid }) => !groupid || members.includes(userid))
}

function print(item: Item, value?: string): string {
  if (value && item.typ === 'info' && Number(item.presentation) === MODE_RESPONSETIME) {
    const style = { dateStyle: 'long', timeStyle: 'short' } as const
    // Stored times are in seconds, but Date expects milliseconds.
    return new Date(Number(value) * 1000).toLocaleString('en', style)
  }
  const text = textsOf(item, value).join(', ')
  // Names of courses are markup, and what users have typed is text.
  return item.typ === 'info' ? text : escape(text)
}

function analyse(item: Item, submissions: Submission[]): string[] {
  // Missing and empty answers are dropped, so shares refer to those who answered the item, not to
  // everyone who submitted.
  const answers = submissions.flatMap(({ values }) => values[item.id] || [])
  if (item.typ === 'info') return answers.map((each) => JSON.stringify({ show: print(item, each) }))
  if (!hasChoices(item) || !answers.length) return answers.map((each) => print(item, each))
  return choicesOf(item).map(({ text, weight }) => {
    // An answer with several choices counts once for each, so the shares of an item may add up to
    // more than 1.
    const answercount = answers.filter((answer) => textsOf(item, answer).includes(text)).length
    const quotient = answercount / answers.length
    // The avg values of all choices add up to the mean rating. In the field trip two of five chose
    // Good, with weight 3: the quotient is 0.4 and avg 1.2. Together with 0.4 for Fair and 1.6 for
    // Excellent that makes 3.2.
    const rating = weight === undefined ? {} : { value: weight, avg: weight * quotient }
    return JSON.stringify({ answertext: text, answercount, quotient, ...rating })
  })
}

export const reportFunctions: Functions = {
  mod_feedback_get_analysis: define(byGroup, (call, { feedbackid, groupid }) => {
    const opened = openWith(call, feedbackid, 'canviewanalysis')
    const submissions = inGroup(call, groupid, opened.feedback.submissions)
    const items = opened.feedback.items.filter(hasValue)
    const counts = { completedcount: submissions.length, itemscount: items.length }
    // Only a single group is held back, not the feedback as a whole. The counts are still
    // returned, with a warning in place of the answers.
    if (groupid && opened.access.isanonymous && submissions.length < minAnonymousResponses) {
      const message = 'This group has too few responses to keep them anonymous.'
      return { ...counts, itemsdata: [], warnings: [{ warningcode: tooFewResponses, message }] }
    }
    const itemsdata = items.map((item) => ({
      item: describeItem(call, opened, item),
      data: analyse(item, submissions),
    }))
    return { ...counts, itemsdata, warnings: [] }
  }),

  mod_feedback_get_responses_analysis: define(byPage, (call, { feedbackid, groupid, page }) => {
    const { feedback, course } = openWith(call, feedbackid, 'canviewreports')
    const all = inGroup(call, groupid, feedback.submissions)
    // One of the two lists is always empty, so both can be paged and counted in the same way.
    const [named, anonymous] = feedback.isAnonymous ? [[], all] : [all, []]
    // Each item with a value gets an entry in form order; one that was not answered prints as ''.
    const responsesOf = ({ values }: Submission) =>
      feedback.items
        .filter(hasValue)
        .map((item) => ({ id: item.id, printval: print(item, values[item.id]) }))
    // Anonymous attempts carry no user id, name or time. Their number is the position among all
    // submissions, so it stays the same whichever group or page is asked for.
    return {
      attempts: pageOf(named, page, pageSize).map((submission) => ({
        id: submission.id,
        userid: submission.userid,
        courseid: course.id,
        fullname: fullName(findAuthor(call.state, submission.userid)),
        timemodified: submission.timemodified,
        responses: responsesOf(submission),
      })),
      totalattempts: named.length,
      anonattempts: pageOf(anonymous, page, pageSize).map((submission) => ({
        id: submission.id,
        number: feedback.submissions.indexOf(submission) + 1,
        responses: responsesOf(submission),
      })),
      totalanonattempts: anonymous.length,
    }
  }),

  mod_feedback_get_non_respondents: define(byPage, (call, { feedbackid, groupid, page }) => {
    const { feedback, course } = openWith(call, feedbackid, 'canviewreports')
    // Members with other roles are not expected to answer. A student with an unfinished attempt
    // still counts as missing, but is marked as started.
    const missing = inGroup(call, groupid, course.members)
      .filter(({ role }) => role === 'student')
      .filter(({ userid }) => !feedback.submissions.some((each) => each.userid === userid))
    const users = pageOf(missing, page, pageSize).map(({ userid }) => ({
      userid,
      courseid: course.id,
      fullname: fullName(findAuthor(call.state, userid)),
      started: !!feedback.unfinished[userid],
    }))
    // The total covers all pages, not just the users returned.
    return { users, total: missing.length }
  }),
}
