/*
 * Serves the answering side of a feedback: listing, opening, paging through the form and
 * submitting. Answers collect per user in the unfinished record, page by page, until no later page
 * has anything to show; then they move into the submissions. Which items a page shows is computed
 * again from the saved answers on each call, so page numbers count from 0 and include pages that
 * are currently empty. Calls that read or send pages go through the stricter opening, the others
 * through the plain one.
 */
import { currentTimestamp, type PageResult } from '../../../src/addons/mod/feedback/wire.ts'
import { now } from '../../content/dates.ts'
import { define, type Call, type Functions } from '../../functions/define.ts'
import { makeCaptcha } from '../../functions/sign-up.ts'
import { flag, int, list, optional, record, text, type Values } from '../../parameters.ts'
import { need, Refusal } from '../../refusal.ts'
import { complete, defineList, describeInstance, reportView } from '../modules.ts'
import { findFeedback, openFeedback, openForAnswering, type Opened } from './access.ts'
import type { Answers, Item } from './content.ts'
import { describeItem, hasChoices, hasValue, isValid, shownPages } from './items.ts'

const byId = { feedbackid: int }
const pageShape = {
  ...byId,
  page: int,
  responses: optional(list(record({ name: text, value: text })), []),
  goprevious: optional(flag, false),
}

type Fields = Values<typeof pageShape>['responses']

/** The values of those items for which any field was sent. */
function readValues(items: Item[], fields: Fields): Answers['values'] {
  const values: Answers['values'] = {}
  for (const item of items.filter(hasValue)) {
    // Fields are named typ_id, with an optional part in brackets: 'multichoice_3[0]' and
    // 'multichoice_3[1]' both belong to item 3.
    const sent = fields
      .filter(({ name }) => name.split('[')[0] === `${item.typ}_${item.id}`)
      .map(({ value }) => (value === currentTimestamp ? String(now()) : value))
    // Choices sent as '0' or '' are dropped, so '0', '1', '3' are stored as '1|3'. A lone '0'
    // stores '', which replaces an earlier choice, whereas an item without any field gets no entry
    // and keeps its saved value.
    if (sent.length) values[item.id] = hasChoices(item) ? sent.filter(Number).join('|') : sent[0]
  }
  return values
}

function solvesCaptcha({ state }: Call, fields: Fields): boolean {
  const field = (wanted: string) => fields.find(({ name }) => name === wanted)?.value ?? ''
  const words = state.captchas[field('recaptcha_challenge_field')]
  // A hash that is not on record yields undefined, which equals no typed text. Only the typed side
  // is lower-cased, so the stored words must be in lower case already.
  return words === field('recaptcha_response_field').trim().toLowerCase()
}

/** Going forwards, invalid answers are not saved, and the last page that shows anything submits. */
function processPage(call: Call, sent: Values<typeof pageShape>): PageResult {
  const { feedbackid, page, responses, goprevious } = sent
  const opened = openForAnswering(call, feedbackid)
  const { items, unfinished } = opened.feedback
  const saved = unfinished[call.user.id]?.values
  // The saved answers are enough to find the page, because conditions look only at earlier pages.
  // Fields for items that this page does not show are ignored.
  const shown = need(shownPages(items, saved)[page], `page ${page}`)
  const values = { ...saved, ...readValues(shown, responses) }
  const isAccepted = (item: Item) =>
    item.typ === 'captcha' ? solvesCaptcha(call, responses) : isValid(item, values[item.id])
  // Going back skips the checks, so half-finished or invalid answers are still saved below.
  if (!goprevious && !shown.every(isAccepted)) return { jumpto: page, completed: false }

  unfinished[call.user.id] = { values, timemodified: now() }
  // The new answers can hide or reveal later pages, so the pages are worked out again. In the
  // field trip, 'No' on page 0 empties page 1, and the next page is 2.
  const pages = shownPages(items, values)
  if (goprevious) {
    const previous = pages.findLastIndex((each, index) => index < page && each.length)
    // Without an earlier page that shows anything the index is -1, which becomes page 0.
    return { jumpto: Math.max(previous, 0), completed: false }
  }
  const next = pages.findIndex((each, index) => index > page && each.length)
  return next < 0 ? submit(call, opened, values) : { jumpto: next, completed: false }
}

function submit(call: Call, { module, feedback }: Opened, values: Answers['values']): PageResult {
  const { state, user } = call
  // Ids are unique across all feedbacks, not just within one: with the seeded data the highest is
  // 124, so the next is 125. The 0 covers a site without submissions.
  const ids = state.feedbacks.flatMap(({ submissions }) => submissions.map(({ id }) => id))
  const id = Math.max(0, ...ids) + 1
  feedback.submissions.push({ id, userid: user.id, values, timemodified: now() })
  // Without this the user would still count as having started, and the next attempt would begin
  // with the old answers.
  delete feedback.unfinished[user.id]
  complete(module, user.id)
  return {
    jumpto: 0,
    completed: true,
    completionpagecontents: call.text(feedback.thanks),
    siteaftersubmit: feedback.siteAfterSubmit ?? '',
  }
}

/**
 * The flags for neighbouring pages go by position alone, so hasnextpage is true even if the
 * answers leave the next page empty; processPage skips such pages.
 */
function getPageItems(call: Call, { feedbackid, page }: { feedbackid: number; page: number }) {
  const opened = openForAnswering(call, feedbackid)
  const { items, unfinished } = opened.feedback
  const pages = shownPages(items, unfinished[call.user.id]?.values)
  const describe = (item: Item) => ({
    ...describeItem(call, opened, item),
    ...(item.typ === 'captcha' && { otherdata: describeCaptcha(call) }),
  })
  return {
    items: need(pages[page], `page ${page}`).map(describe),
    hasprevpage: page > 0,
    hasnextpage: page < pages.length - 1,
  }
}

function describeCaptcha({ site, state }: Call): string {
  // Each description of the item makes a new captcha. The hash comes back as
  // recaptcha_challenge_field, by which solvesCaptcha finds the words.
  const hash = makeCaptcha(state)
  return JSON.stringify([hash, `${site.url}/theme/captcha.svg?hash=${hash}`, '', 'practice'])
}

export const formFunctions: Functions = {
  mod_feedback_get_feedbacks_by_courses: defineList('feedback', 'feedbacks', (call, module) => {
    const feedback = findFeedback(call.state, module.instance)
    return {
      ...describeInstance(call, module),
      timeopen: feedback.timeopen ?? 0,
      timeclose: feedback.timeclose ?? 0,
      multiple_submit: Number(!!feedback.allowsSeveral),
      page_after_submit: call.text(feedback.thanks),
      pageaftersubmitfiles: [],
    }
  }),

  mod_feedback_get_feedback_access_information: define(
    byId,
    (call, { feedbackid }) => openFeedback(call, feedbackid).access,
  ),

  mod_feedback_get_items: define(byId, (call, { feedbackid }) => {
    const opened = openFeedback(call, feedbackid)
    // Lists every item, including page breaks and those that the caller's answers would hide.
    return { items: opened.feedback.items.map((item) => describeItem(call, opened, item)) }
  }),

  mod_feedback_launch_feedback: define(byId, (call, { feedbackid }) => {
    const { items, unfinished } = openForAnswering(call, feedbackid).feedback
    const values = unfinished[call.user.id]?.values ?? {}
    // An item saved as '' counts as answered, since only the presence of its id matters.
    const isOpen = (item: Item) => hasValue(item) && !(item.id in values)
    const pages = shownPages(items, values)
    const firstOpen = pages.findIndex((page) => page.some(isOpen))
    // Resumes at the first page with an unanswered item. The seeded attempt of user 10 lacks item
    // 3 and so resumes on page 0. If nothing is left to answer, the last page that shows anything
    // is opened.
    return { gopage: firstOpen < 0 ? pages.findLastIndex((page) => page.length) : firstOpen }
  }),

  mod_feedback_get_page_items: define({ ...byId, page: int }, getPageItems),

  mod_feedback_process_page: define(pageShape, processPage),

  mod_feedback_get_unfinished_responses: define(byId, (call, { feedbackid }) => {
    const values = openFeedback(call, feedbackid).feedback.unfinished[call.user.id]?.values ?? {}
    // Object keys are strings, so the item ids are turned back into numbers.
    return { responses: Object.entries(values).map(([id, value]) => ({ item: Number(id), value })) }
  }),

  mod_feedback_get_current_completed_tmp: define(byId, (call, { feedbackid }) => {
    const { unfinished } = openFeedback(call, feedbackid).feedback
    const { timemodified } = need(unfinished[call.user.id], 'an unfinished attempt')
    return { feedback: { timemodified } }
  }),

  mod_feedback_get_last_completed: define(byId, (call, { feedbackid }) => {
    const { lastSubmission, access } = openFeedback(call, feedbackid)
    // Checked before looking for a submission, so the refusal does not reveal whether there is
    // one.
    if (access.isanonymous) throw new Refusal('anonymous', 'This feedback is anonymous.')
    const { timemodified } = need(lastSubmission, 'a submission')
    return { completed: { timemodified } }
  }),

  mod_feedback_view_feedback: define({ ...byId, moduleviewed: flag }, (call, sent) => {
    const { module } = openFeedback(call, sent.feedbackid)
    if (sent.moduleviewed) reportView(call, module)
    return { status: true, warnings: [] }
  }),
}
