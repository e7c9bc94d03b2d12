/*
 * Describes a soak test in which a student plays a package and each saved value carries a mark. A
 * visit may sync, reads the overview, plays an attempt while holding the package, drops cached
 * data and may sync again. `find` then looks for a mark in the site's state, by the SCO and
 * element that `play` recorded.
 */
import type { SoakKind, User } from '@/testing/soak/kind'
import { maybeSync, whileHolding } from '@/testing/soak/visit'
import {
  qxaModScormComponent,
  qxaModScormOfflineAttemptsStore,
  qxaModScormOfflineTracksStore,
} from './constants'
import { readOverview } from './screens/read'
import { TrackSaver } from './player/track-saver'
import type { Scorm } from './types'
import { statusElement } from './player/user-data'

const item = { instance: 5122, courseid: 2 }
const scoIds = [2, 3]
const warnsAt = { component: qxaModScormComponent, id: item.instance }

const tracks: SoakKind<{ scoid: number; element: string }> = {
  name: 'scorm',
  accounts: ['student'],
  writes: ['mod_scorm_insert_scorm_tracks'],
  stores: [qxaModScormOfflineAttemptsStore, qxaModScormOfflineTracksStore],

  arrange: () => ({
    scorms: { [item.instance]: { settings: { maxattempt: 0 }, scos: { 4: null, 5: null } } },
  }),

  async prepare({ qx, siteId }) {
    const scorm = await qx.$qxaModScorm.getScormById(item.courseid, item.instance)
    await qx.$qxaModScormPrefetchHandler.downloadWSData(scorm, siteId)
  },

  async act(user) {
    const { $qxaModScorm: scorms, $qxaModScormSync: sync } = user.qx
    await maybeSync(user, sync, item)
    const scorm = await scorms.getScormById(item.courseid, item.instance)
    await readOverview(user.qx, scorm)
    await whileHolding(user, sync, item, () => play(user, scorm))
    await scorms.invalidateAllScormData(scorm.id)
    await maybeSync(user, sync, item)
  },

  // Gives the numbers of the user's attempts that hold the mark in that very SCO and element. A
  // user without attempts gives an empty list.
  find({ userid, mark, data: { scoid, element } }, state) {
    return Object.entries(state.scorms[0].attempts[userid] ?? {})
      .filter(([, values]) => values[scoid]?.[element] === mark)
      .map(([id]) => ({ id }))
  },
}

async function play({ qx, siteId, random, mark, save }: User, scorm: Scorm) {
  const asked = { mode: 'normal', newAttempt: random.chance(0.7) } as const
  const prepared = await qx.$qxaModScormHelper.prepareAttempt(scorm, asked, siteId)
  const { attempt, userData } = prepared
  const store = await qx.$qxaModScormOffline.open(scorm.id, siteId)
  // One saver serves all commits of this visit, so they go to the same attempt.
  const saver = new TrackSaver(qx, { scorm, siteId, store, attempt, userData, onSettled() {} })

  for (let commits = random.int(1, 4); commits > 0; commits--) {
    const [scoid, word] = [random.pick(scoIds), mark()]
    // Some values are overwritten by later commits of the attempt, and others stay.
    const isBookmark = random.chance(0.4)
    // Interaction elements take their name from the mark, so each new mark gets its own element,
    // while suspend data is written over again.
    const element = isBookmark ? 'cmi.suspend_data' : `cmi.interactions_${word.slice(1, -1)}.id`
    // Bookmarks of one attempt and SCO share a slot: attempt 3 and SCO 2 give "3#2". Other values
    // have none, as no later commit replaces them.
    const slot = isBookmark ? `${attempt.number}#${scoid}` : undefined
    // The status goes along in the same commit but carries no mark, so `find` doesn't look for it.
    const status = { element: statusElement, value: random.pick(['incomplete', 'completed']) }
    await save({ mark: word, data: { scoid, element }, slot, warnsAt }, async () => {
      saver.add(scoid, [{ element, value: word }, status])
      // The package is told "true" at once, so a commit counts as saved without the site.
      if (!(await saver.flush())) return Promise.reject()
    })
    // About half of the commits are followed by the next without this wait.
    if (random.chance(0.5)) await saver.whenOffered()
  }
}

export default [tracks]
