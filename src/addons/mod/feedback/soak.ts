/*
 * Lets simulated students fill in a random form page by page, with chances to synchronise before
 * and after, and finds their answers again on the site. Each page that `fill` leaves gets a fresh
 * mark as its answer, and `find` looks for that mark in the site's state. `findRound` derives the
 * round from the pieces recorded so far, which keeps a new attempt apart from a submitted one.
 */
import type { SoakKind, User } from '@/testing/soak/kind'
import { maybeSync, passSecond, placeOf, readFresh, whileHolding } from '@/testing/soak/visit'
import { qxaModFeedbackComponent } from './constants'
import { qxaModFeedbackResponsesStore } from './sync/offline'

interface Data {
  /** Counts the user's submissions. Until one has left the device, its pages can be replaced. */
  round: number
  /**
   * True for a step forward from the last page.
   */
  submits: boolean
}

const [moduleId, courseid, feedbackid] = [1341, 2, 2]
const item = { instance: feedbackid }
const warnsAt = { component: qxaModFeedbackComponent, id: feedbackid }

const pages: SoakKind<Data> = {
  name: 'feedback',
  accounts: ['student'],
  writes: ['mod_feedback_process_page'],
  optional: ['mod_feedback_get_last_completed', 'mod_feedback_get_current_completed_tmp'],
  needsFirstLook: true,
  stores: [qxaModFeedbackResponsesStore],
  conflicts: ['qxa.mod_feedback.this_feedback_is_already_submitted'],
  isOnceOnly: true,

  arrange(_state, random) {
    // Text fields and page breaks alternate, so each page has one question. Three items give field
    // 21, break 22 and field 23, which makes two pages.
    const items = Array.from({ length: random.pick([1, 3, 5]) }, (_, index) => {
      const typ = index % 2 ? 'pagebreak' : 'textfield'
      return { id: 21 + index, typ, name: 'Why?', presentation: '' }
    })
    const allowsSeveral = random.chance(0.8)
    return { feedbacks: { [feedbackid]: { items, allowsSeveral, submissions: [] } } }
  },

  async prepare({ qx }) {
    await qx.$qxaModFeedbackPrefetchHandler.prefetch(await placeOf(qx, moduleId))
  },

  async act(user) {
    const { $qxaModFeedbackSync: sync } = user.qx
    await maybeSync(user, sync, item)
    await whileHolding(user, sync, item, () => fill(user))
    await maybeSync(user, sync, item)
  },

  // A piece that was to submit the form counts only in a submission, others also in the unfinished
  // attempt. A match whose values all occur in the match before it is dropped: [a, b] followed by
  // [a] counts once, but [a, c] counts again.
  find({ userid, mark, data }, state) {
    // Index 1 holds the feedback with id 2.
    const { submissions = [], unfinished } = state.feedbacks[1]
    // A version of a page ends up in one submission only, unless the user has changed another page before the
    // application could know that the form was submitted.
    return [...submissions, data.submits ? undefined : unfinished[userid]]
      .map((answers) => Object.values(answers?.values ?? {}))
      .filter((form) => form.includes(mark))
      .filter((form, at, forms) => !at || form.every((value) => forms[at - 1].includes(value)))
      .map((_, id) => ({ id }))
  },
}

async function fill(user: User<Data>) {
  const { qx, random, mark, save } = user
  const { $qxaModFeedback: feedbacks, $qxaModFeedbackHelper: helper } = qx
  const access = await readFresh(qx, (how) =>
    feedbacks.getFeedbackAccessInformation(feedbackid, how),
  )
  if (!access.cansubmit) return
  const round = await findRound(user)
  let page = await readFresh(qx, (how) => feedbacks.getResumePage(feedbackid, how))
  for (let moves = random.int(1, 5); moves > 0; moves--) {
    const { basedOn, ...shown } = await helper.getPageItemsWithValues(feedbackid, page)
    const goPrevious = shown.hasprevpage && random.chance(0.2)
    const data = { round, submits: !goPrevious && !shown.hasnextpage }
    // A second visit to a page in the same round reuses its slot, such as `0#1` for page 1 in
    // round 0, and so replaces the former answer.
    const work = { mark: mark(), data, slot: `${round}#${page}`, scope: `${round}`, warnsAt }
    const responses = { [`textfield_${shown.items[0].id}`]: work.mark }
    if (data.submits) await passSecond()
    const isSaved = await save(work, async () => {
      const left = {
        feedbackid,
        courseid,
        page,
        responses,
        goPrevious,
        formHasErrors: false,
        basedOn,
      }
      // Set only if the call succeeds. After a failure the next move tries the same page again.
      page = Number((await helper.processPage(left)).jumpto)
    })
    if (isSaved && data.submits) return feedbacks.invalidateFeedbackWSData(feedbackid)
  }
}

/**
 * Adds 1 to the last round only when its submission was saved without a warning and no page waits
 * on the device. Until then the round stays the same.
 */
async function findRound({ qx, pieces }: User<Data>): Promise<number> {
  const last = pieces.at(-1)
  if (!last) return 0
  const isSubmitted = last.data.submits && last.outcome === 'saved' && !last.warning
  const isOver = isSubmitted && !(await qx.$qxaModFeedbackOffline.pages.has({ feedbackid }))
  return last.data.round + Number(isOver)
}

export default [pages]
