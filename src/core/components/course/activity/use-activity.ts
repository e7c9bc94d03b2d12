import { computed, reactive, ref, shallowRef, watch } from 'vue'
import { Latest } from '@/kernel/latest'
import { ignore } from '@/kernel/log'
import { useView } from '@/kernel/navigation/view'
import { useServices } from '@/kernel/vue'
import { siteTime } from '@/core/sites/time'
import { whileSeen } from '@/core/ui/page/while-seen'
import { wordsFor } from '@/core/util/failures'
import { allPromises } from '@/core/util/promises'
import { getSectionsModules } from '../sections'
import type { CourseModule } from '../types'
import { componentOf } from './names'
import type { Reading } from './service'
import type { ActivitySync, SyncItem } from './sync/sync'
import { useLoads, type Load } from './use-loads'
import { useScreenSync, type ScreenSyncOptions } from './use-screen-sync'

/** The parameters of an activity's index screen. */
export interface ActivityParams {
  module: CourseModule
  courseid: number
}

interface ActivityRecord {
  id: number
  name?: string
  intro?: string
}

interface ActivityOptions<T, D, Item extends SyncItem, Extra> {
  module: CourseModule
  courseId: number
  /** Reads the activity's record. */
  find(how: Pick<Reading, 'cache'>): Promise<T>
  /** Reads all else that the screen shows. */
  read(instance: T, how: Pick<Reading, 'cache'>): Promise<D>
  /**
   * Invalidates what `find` and `read` get through other features, except for the module's groups. `instance`
   * is missing until it was found.
   */
  invalidate?(instance?: T): Promise<unknown>
  /** The site's times at which the screen loads again, such as when the activity opens. */
  turningPoints?(instance: T): number[]
  /** Whether the site keeps the user out without saying until when, so that the screen asks again. */
  isClosed?(data: D): boolean
  /** A title in place of the activity's name. Both arguments are missing until they have loaded. */
  title?(instance?: T, data?: D): string | undefined
  /** The language key of the message for a failed load that has no text of its own. */
  failure: string
  /** Whether a failed first load is repeated after invalidating; "unfound": only when `find` failed. */
  retry?: 'always' | 'unfound' | 'never'
  /** For activities with waiting work. The screen synchronises `item`, and all that waits in the activity. */
  sync?: Pick<ScreenSyncOptions<Item, Extra>, 'failure' | 'onSynced'> & {
    service: ActivitySync<Item, Extra>
    item(instance: T): Item
  }
  /** Runs after the first good load. For any other moment leave it out, and call `reportView`. */
  logView?(instance: T, data: D): Promise<unknown>
  /** `false` when a view cannot complete the activity. */
  checksCompletion?: boolean
  /** The state of a player or editor. Coming back from it reloads the screen. */
  reloadsAfter?: string
}

/** What the kit's components need of `useActivity`'s result. */
export type ActivityScreen = Omit<ReturnType<typeof useActivity>, 'instance'>

/**
 * The state of an activity's index screen. A load finds the record, synchronises, finds the record
 * again if that changed anything, and reads the rest. Only the newest load counts, and none rejects.
 */
export function useActivity<T extends ActivityRecord, D, Item extends SyncItem, Extra>(
  options: ActivityOptions<T, D, Item, Extra>,
) {
  const qx = useServices()
  const { $qxCourse: course } = qx
  const { module, courseId, failure, retry = 'always', sync, reloadsAfter } = options
  const instance = shallowRef<T>()
  const hasWaiting = ref(false)
  const latest = new Latest()
  let hasLoaded = false
  let isDestroyed = false

  const waiting =
    sync &&
    useScreenSync(sync.service, {
      ...sync,
      shows: (item) => item.instance === instance.value?.id,
    })

  const component = componentOf(module.modname)
  const screen = useLoads(
    (how) => fetchData(how).catch(explain),
    failure,
    [component],
    () => fetchFirst().catch(explain),
  )

  /** Rejects with the failure or, if that has no words, says whether the activity is gone from its course. */
  async function explain(error: unknown): Promise<never> {
    if (wordsFor(error)) throw error
    const sections = await course
      .getSections(courseId, false, true, { getFromCache: false })
      .catch(ignore('look for the activity in its course'))
    const isGone = sections && !getSectionsModules(sections).some(({ id }) => id === module.id)
    if (isGone) return qx.$qxLang.translateAndReject('qx.core.erroractivitynotlisted')
    throw error
  }

  function fetchFirst(): Promise<D> {
    const isLatest = latest.begin()
    return fetchData({ sync: true }, isLatest).catch((error) => {
      const retries = retry === 'always' || (retry === 'unfound' && !instance.value)
      // While the site is silent, the user would only wait twice as long for the same message.
      const isSilent = qx.$qxWS.isSilent(qx.$qxSite.getURL() ?? '')
      if (!retries || isSilent || !isLatest()) throw error
      return fetchData({ invalidate: true, sync: true }, isLatest)
    })
  }

  async function fetchData(how: Load, isLatest = latest.begin()): Promise<D> {
    const find = async () => {
      const found = await options.find({ cache: how.cache })
      if (isLatest()) instance.value = found
      return found
    }
    if (how.invalidate) {
      await allPromises([
        qx.$qxSite.invalidateWsCacheForKeyStartingWith(`${component}:`),
        qx.$qxGroups.invalidateActivityGroupInfo(module.id),
        options.invalidate?.(instance.value),
      ]).catch(ignore('invalidate'))
    }
    let found = await find()
    if (how.sync && sync && (await waiting?.sync(sync.item(found), how.showsSyncFailure))) {
      found = await find()
    }
    const [data, waits = false] = await Promise.all([
      options.read(found, { cache: how.cache }),
      waiting?.hasWaiting(),
    ])
    if (!isLatest()) return data
    hasWaiting.value = waits
    const { logView } = options
    if (!hasLoaded && logView) reportView(() => logView(found, data))
    hasLoaded = true
    return data
  }

  function checkCompletion() {
    course.checkModuleCompletion(courseId, module.completionstatus)
  }

  function reportView(log: () => Promise<unknown>, checks = options.checksCompletion ?? true) {
    // Not after the screen was closed: another user may have signed in since, for whom the view would count.
    if (isDestroyed) return
    log().then(() => checks && checkCompletion(), ignore('log the view'))
  }

  /** How many turning points have passed. */
  const stage = computed(() => {
    const now = siteTime(qx)
    const times = instance.value && options.turningPoints?.(instance.value)
    return times?.filter((time) => time <= now).length
  })
  watch(stage, (_, before) => before !== undefined && screen.load({ invalidate: true }))

  whileSeen(
    () => screen.data.value !== undefined && !!options.isClosed?.(screen.data.value),
    () => screen.load(),
  )

  const endHurry = qx.$qxFilepool.hurryDownload(qx.$qxSite.getId() ?? '', component, module.id)
  const view = useView()
  view.onDestroyed(() => {
    isDestroyed = true
    endHurry()
    latest.cancel()
  })
  view.onEntered(({ back, other }) => {
    if (!back || !reloadsAfter || other?.state !== reloadsAfter) return
    checkCompletion()
    void screen.reload({ invalidate: true, sync: true })
  })

  return reactive({
    module,
    courseId,
    component,
    instance,
    ...screen,
    title: computed(
      () =>
        options.title?.(instance.value, screen.data.value) || instance.value?.name || module.name,
    ),
    description: computed(() => instance.value?.intro || module.description),
    canSync: !!sync,
    hasWaiting,
    /** Reports a view while the screen is open, and checks completion once that has succeeded. */
    reportView,
    checkCompletion,
  })
}
