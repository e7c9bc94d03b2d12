/*
 * Describes to the soak test how a student plays one quiz while a second device interferes. The
 * site is arranged with three equal pages, the quiz is downloaded if possible, and act then
 * synchronises, plays and synchronises again. Every answer carries a fresh mark as its text, by
 * which find later recognises it on the site. Playing and the other device build their scope and
 * slot strings alike, so that writes to the same question of the same attempt carry the same
 * names.
 */
import { getAnswersFromForm } from '@/core/components/question/form'
import { qxQuestionAnswersStore, qxQuestionStore } from '@/core/components/question/stores'
import { parseInertly } from '@/core/util/inert'
import type { SoakKind, User } from '@/testing/soak/kind'
import { beforePlaying, maybeSync, placeOf, whileHolding } from '@/testing/soak/visit'
import { hasOnlySummary, isNavigationSequential, isQuizOffline } from './attempts'
import { qxaModQuizComponent, summaryPage } from './constants'
import { qxaModQuizAttemptsStore } from './sync/offline'
import type { AttemptSession } from './player/session'
import { openAttempt, readStart } from './player/start'
import { Preflight } from './accessrules/preflight'
import { ATTEMPT_FINISHED, ATTEMPT_IN_PROGRESS } from './wire'

/** An answer, or without `slot` the submission of the attempt. */
interface Data {
  attemptid: number
  slot?: number
}

const moduleId = 213
const item = { instance: 2, courseid: 3 }
const warnsAt = { component: qxaModQuizComponent, id: item.instance }

const attempts: SoakKind<Data> = {
  name: 'quiz',
  accounts: ['student'],
  writes: ['mod_quiz_process_attempt', 'mod_quiz_save_attempt'],
  stores: [qxaModQuizAttemptsStore, qxQuestionAnswersStore, qxQuestionStore],
  conflicts: [
    'qxa.mod_quiz.warningattemptfinished',
    'qxa.mod_quiz.warningdatadiscarded',
    'qxa.mod_quiz.warningdatadiscardedfromfinished',
  ],

  // Varies what changes the course of play: free or sequential navigation, offline attempts
  // allowed or not, and in some runs no review. The three pages are numbered 0 to 2, which the
  // jumps in play rely on.
  arrange(_state, random) {
    const answers = [{ text: 'Vienna', fraction: 1 }]
    const page = [{ type: 'shortanswer' as const, text: '<p>Where?</p>', answers }]
    const settings = {
      navmethod: random.pick(['free', 'sequential']),
      allowofflineattempts: Number(random.chance(0.5)),
    }
    const quiz = { settings, pages: [page, page, page], forbidsReview: random.chance(0.3) }
    return { quizzes: { [item.instance]: quiz } }
  },

  async prepare({ qx }) {
    const { $qxaModQuizPrefetchHandler: download } = qx
    const at = await placeOf(qx, moduleId)
    if (await download.isDownloadable(at)) await download.prefetch(at, true)
  },

  // Waiting data is looked up after the first synchronisation, which may have sent it. If an
  // offline quiz may not be played now, the visit ends there, without the second synchronisation.
  async act(user) {
    const { qx } = user
    const { $qxaModQuizSync: sync } = qx
    await maybeSync(user, sync, item)
    const quiz = await qx.$qxaModQuiz.getQuizById(item.courseid, item.instance)
    const hasWaiting = await sync.hasDataToSync(quiz.id)
    if (isQuizOffline(quiz) && !(await beforePlaying(qx, moduleId, hasWaiting))) return
    await whileHolding(user, sync, item, async () => {
      const start = await readStart(qx, { courseid: item.courseid, quizid: quiz.id })
      const session = await openAttempt(qx, start, new Preflight(qx, ''))
      // An attempt of which nothing but the summary is open has no page to answer, so it is left
      // alone.
      if (!hasOnlySummary(session.attempt)) await play(user, session)
    })
    await maybeSync(user, sync, item)
  },

  /** The user answers or hands in the attempt on another device. */
  async elsewhere({ random, mark, signIn, write }, state) {
    const writer = await signIn('student')
    const attempt = state.quizAttempts.findLast(
      ({ quiz, userid }) => quiz === item.instance && userid === writer.userid,
    )
    // Also covers the case that the student has no attempt yet.
    if (attempt?.state !== ATTEMPT_IN_PROGRESS) return
    const attemptid = attempt.id
    const preflightdata = [{ name: 'confirmdatasaved', value: '1' }]
    const page = attempt.currentpage
    // Without a review nobody can tell on which device the attempt was finished.
    const { forbidsReview } = state.quizzes[item.instance - 1]
    // The draw comes before the check of forbidsReview, so it takes place in either case.
    const isFinished = random.chance(0.4) && !forbidsReview
    const { questions } = await writer.call('mod_quiz_get_attempt_data', {
      ...{ attemptid, page, preflightdata },
    })
    const [{ slot, html }] = questions
    const word = mark()
    // The form is read from the page just fetched. Everything except the answer goes back
    // unchanged, including hidden fields such as the sequence check, by which the site tells a
    // current answer from an outdated one.
    const fields = Object.entries(getAnswersFromForm(parseInertly(html)))
    const data = fields.map(([name, value]) => ({
      name,
      value: name.endsWith('_answer') ? word : value,
    }))
    const place = { scope: `${attemptid}`, warnsAt }
    const answer = { mark: word, data: { attemptid, slot }, slot: `${attemptid}#${slot}` }
    await write(writer, { ...answer, ...place }, () =>
      writer.call('mod_quiz_process_attempt', {
        ...{ attemptid, preflightdata, data, finishattempt: Number(isFinished) },
      }),
    )
  },

  // Slots count from 1 and the array from 0, so slot 2 is read at index 1. An auto-save takes
  // precedence over the submitted response, which stands in where there is none. A submission has
  // no slot and counts as arrived once the attempt is finished, whichever device did it.
  find({ mark, data: { attemptid, slot } }, state) {
    const attempt = state.quizAttempts.find(({ id }) => id === attemptid)
    const { response, autosaved = response } = attempt?.usage.slots[(slot ?? 1) - 1] ?? {}
    const isThere = slot ? autosaved?.answer === mark : attempt?.state === ATTEMPT_FINISHED
    return isThere ? [{ id: attemptid }] : []
  },
}

/**
 * Answers pages until the moves run out or the summary is reached. Running out leaves the attempt
 * in progress, as does leaving at the summary, so a later visit can continue it.
 */
async function play(user: User<Data>, session: AttemptSession) {
  const { random, mark, save } = user
  const { id: attemptid } = session.attempt
  const place = { scope: `${attemptid}`, warnsAt, needsSite: !session.offline }
  let page = session.attempt.currentpage
  for (let moves = random.int(1, 5); moves > 0 && page !== summaryPage; moves--) {
    const { questions, nextpage } = await session.openPage(page)
    const [{ slot, html }] = questions
    const fields = getAnswersFromForm(parseInertly(html))
    const name = Object.keys(fields).find((each) => each.endsWith('_answer')) ?? ''
    let isSubmitted = false
    // Each call takes a new mark, which goes both into the form and into the record of the write.
    // A repeated try is therefore distinguishable from the first.
    const answer = (how: 'saveAttempt' | 'processAttempt') => {
      const form = `${attemptid}#${slot}`
      const work = { mark: mark(), data: { attemptid, slot }, slot: form, form }
      return save({ ...work, ...place }, async () => {
        await session[how](session.pickAnswers({ ...fields, [name]: work.mark }))
        // Once the page is submitted, the player drops an auto-save that is still on its way.
        if (isSubmitted && how === 'saveAttempt') return Promise.reject('Overtaken')
      })
    }
    // The auto-save is started without waiting, so that in many rounds it is still running when
    // the page is submitted.
    const saving = random.chance(0.4) && answer('saveAttempt')
    if (random.chance(0.3)) await saving
    // Set before the submission starts. An auto-save that completes from here on is reported as
    // failed, so its mark is not expected on the site.
    isSubmitted = true
    // After a failure the page stays, and the user tries once more.
    const isSaved = (await answer('processAttempt')) || (await answer('processAttempt'))
    // Lets a pending auto-save settle before the page changes or play ends.
    await saving
    if (!isSaved) return
    const jumps = !isNavigationSequential(session.quiz) && random.chance(0.3)
    // Without a jump the session names the next page; a negative number, as after the last page,
    // leads to the summary.
    page = jumps ? random.int(0, 2) : nextpage < 0 ? summaryPage : nextpage
  }
  if (page !== summaryPage) return void (await session.openPage(page))
  await session.openSummary()
  if (random.chance(0.2)) return
  // Without a slot, find looks for a finished attempt instead of a mark in an answer.
  const submission = { mark: mark(), isUnmarked: true, data: { attemptid }, ...place }
  // The summary shows no answers, so it tells nobody that another device has answered, too.
  const hasShown = () => false
  await save({ ...submission, hasShown }, () => session.processAttempt({}, { finish: true }))
}

export default [attempts]
