/*
 * Runs a random student's visit against one lesson of three short-answer pages, and tells how to
 * find the result on the site. `arrange` seeds the lesson and `prepare` downloads it where
 * possible. `act` then syncs at times, opens or continues a retake and hands it to `play`. What
 * `play` passes to `save` has the shape of `Data`, and `find` and `leftovers` compare these pieces
 * with the site.
 */
import { siteTime } from '@/core/sites/time'
import type { SoakKind, User } from '@/testing/soak/kind'
import {
  beforePlaying,
  maybeSync,
  placeOf,
  waitForNextSecond,
  whileHolding,
} from '@/testing/soak/visit'
import {
  LESSON_EOL,
  LESSON_NEXTPAGE,
  LESSON_PAGE_SHORTANSWER,
  LESSON_THISPAGE,
  qxaModLessonComponent,
} from './constants'
import { qxaModLessonPageAttemptsStore, qxaModLessonRetakesStore } from './sync/offline'
import { Retake } from './player/retake'
import { findStartPage, readEntry } from './screens/read-entry'
import { isLessonOffline } from './rules'

/** An answer, or without one the end of the retake. */
interface Data {
  retake: number
  answer?: string
}

const [moduleId, courseid, lessonid] = [121, 2, 1]
const item = { instance: lessonid }
const warnsAt = { component: qxaModLessonComponent, id: lessonid }

/**
 * Answer ids derive from the page id, so pages share none: page 2 has 21 and 22. The patterns fit
 * the texts `play` builds, "right" or "wrong" and a mark. A wrong answer leads back to the same
 * page.
 */
function question(id: number) {
  const answers = [
    { id: id * 10 + 1, answer: 'right *', response: '', jumpto: LESSON_NEXTPAGE, score: 1 },
    { id: id * 10 + 2, answer: 'wrong *', response: '', jumpto: LESSON_THISPAGE, score: 0 },
  ]
  return { id, qtype: LESSON_PAGE_SHORTANSWER, qoption: 0, title: 'Why?', contents: '', answers }
}

const retakes: SoakKind<Data> = {
  name: 'lesson',
  accounts: ['student'],
  writes: ['mod_lesson_process_page', 'mod_lesson_finish_attempt'],
  needsFirstLook: true,
  stores: [qxaModLessonPageAttemptsStore, qxaModLessonRetakesStore],
  conflicts: ['qxa.mod_lesson.warningretakefinished'],

  arrange(_state, random) {
    // Two settings vary, so that runs also meet a lesson without offline play or without a further
    // retake. No limit on attempts, since wrong answers repeat a page.
    const settings = {
      allowofflineattempts: random.chance(0.8),
      retake: random.chance(0.8),
      maxattempts: 0,
    }
    return { lessons: { [lessonid]: { settings, pages: [1, 2, 3].map(question), retakes: [] } } }
  },

  async prepare({ qx }) {
    const { $qxaModLessonPrefetchHandler: download } = qx
    const at = await placeOf(qx, moduleId)
    if (await download.isDownloadable(at)) await download.prefetch(at, true)
  },

  async act(user) {
    const { qx, random } = user
    const { $qxaModLesson: lessons, $qxaModLessonSync: sync } = qx
    await maybeSync(user, sync, item)
    const entry = await readEntry(qx, await lessons.getLesson(courseid, moduleId))
    const isDownloaded = isLessonOffline(entry.lesson)
    if (isDownloaded && !(await beforePlaying(qx, moduleId, entry.hasOffline))) return
    const pageid = await findStartPage(qx, entry, random.chance(0.8))
    // Stays undefined unless the entry can be continued, so that `Retake.open` is not tied to a
    // number.
    const continued = entry.canContinue ? entry.access.attemptscount : undefined
    await whileHolding(user, sync, item, async () => {
      const retake = await Retake.open(qx, { courseid, lessonid, retake: continued })
      if (!retake.hasMovedOn) await play(user, retake, pageid)
    }).finally(() => lessons.invalidateLesson(lessonid))
    await maybeSync(user, sync, item)
  },

  find({ userid, data: { retake, answer } }, state) {
    const own = state.lessons[0].retakes.filter((each) => each.userid === userid)
    // An end has no text to look for. The retake's number serves as the index in the user's own
    // list, so number 1 needs a finished second entry.
    if (!answer) return own[retake]?.isFinished ? [{ id: retake }] : []
    // Searches all the user's retakes, not just the noted one, and returns every match: an answer
    // that arrived twice gives two entries.
    return own
      .flatMap(({ attempts }) => attempts)
      .flatMap(({ given }, id) => (given[0] === answer ? [{ id }] : []))
  },

  /** Lists superfluous retakes: an end that is sent twice finishes a further, empty one. */
  async leftovers({ qx, pieces }) {
    const { attemptscount } = await qx.$qxaModLesson.getAccessInformation(lessonid, {
      cache: 'never',
    })
    // With a count of 3 and saved ends for retakes 0 and 2, this reports retake 1.
    return Array.from({ length: attemptscount }, (_, retake) => retake)
      .filter((retake) => !pieces.some(({ data }) => data.retake === retake && !data.answer))
      .map((retake) => `retake ${retake} is finished, but not by the user`)
  },
}

async function play(user: User<Data>, retake: Retake, startPage?: number) {
  const { qx, random, mark, save } = user
  // Read once before playing, so that the answers and the end of this visit carry the same number.
  const number = retake.play.access.attemptscount
  let { pageId } = await retake.launch(startPage)
  // A retake that was finished offline only shows its end again.
  if (await qx.$qxaModLessonOffline.hasFinishedRetake(lessonid)) return retake.finish(false)

  for (let moves = random.int(1, 6); moves > 0 && pageId !== LESSON_EOL; moves--) {
    const { page, ...data } = await retake.getPageData(pageId)
    if (!page) return
    const { attempts } = qx.$qxaModLessonOffline
    // The device keeps one answer to a page for each second, so a second one has to wait for the next.
    await waitForNextSecond(() =>
      attempts.has({ lessonid, pageid: page.id, timemodified: siteTime(qx) }),
    )
    const word = mark()
    const answer = `${random.chance(0.6) ? 'right' : 'wrong'} ${word}`
    // `pageId` moves on only when the answer has been processed. After a failure the second try
    // therefore still concerns the same page.
    const submit = async () => {
      pageId = (await retake.processPage({ ...data, page }, { answer })).newpageid
    }
    const work = { mark: word, data: { retake: number, answer }, warnsAt }
    if (!(await save(work, () => submit().catch(submit)))) return
  }
  // The moves ran out before the end, so the retake stays open for a later visit to continue.
  if (pageId !== LESSON_EOL) return
  const finish = () => retake.finish(false)
  const end = { mark: mark(), isUnmarked: true, data: { retake: number }, warnsAt }
  await save(end, () => finish().catch(finish))
}

export default [retakes]
