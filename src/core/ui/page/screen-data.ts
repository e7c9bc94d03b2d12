import { computed, inject, onUnmounted, ref, watch } from 'vue'
import { Latest } from '@/kernel/latest'
import { ignore, logFailure } from '@/kernel/log'
import { visitKey } from '@/kernel/navigation/view'
import { useServices } from '@/kernel/vue'
import { qxCoreEventNewerAnswer, qxCoreEventOnline } from '@/core/events'
import { tick } from '@/core/sites/calls/logical-clock'
import { qxCoreEventChanged } from '@/core/sites/changes'
import type { Subject } from '@/core/sites/types'
import { isRefusal } from '@/core/util/failures'
import { deviceTime } from '@/core/util/times'
import { useEvent } from '../events'
import { watchOldAnswers } from './old-answers'
import { whileSeen } from './while-seen'

interface Options {
  /** Invalidates the cache before a refresh. If it fails, the data is read all the same. */
  invalidate?: () => Promise<unknown>
  /** The language key of the message for an error that has no text of its own. */
  failure?: string
  /** The subjects that the data shows. When one of them has changed, in any window, the screen updates. */
  shows?: readonly Subject[]
  /**
   * Loads again in place when the site has sent newer answers than those that were read, something has
   * changed, or the data is old, as the user may have another device. By default only a screen that can
   * `invalidate` or `shows` a subject does so, unlike a form.
   */
  update?: () => unknown
}

/** Milliseconds from a change to the update of the screen. The writes of one action then cause only one. */
const settling = 100
/** Milliseconds after which a screen that the user sees is brought up to date. */
const outdatedAfter = 300000

export type ScreenData<T> = ReturnType<typeof useScreenData<T>>

/**
 * Loads a screen's data when it opens, and again on request:
 *
 *   const { data: badges, isLoaded, refresh, retry } = useScreenData(
 *     () => $qxaBadges.getUserBadges(id),
 *     {
 *       invalidate: () => $qxaBadges.invalidateUserBadges(id),
 *       failure: 'qxa.badges.errorloading',
 *     },
 *   )
 *
 *   <QxSplitView :refresh="refresh" :load-when="isLoaded">
 *     <QxLoading :hide-until="isLoaded" :retry="retry">
 *
 * Only the newest load counts. A load never rejects: it shows the error, keeps the old data and
 * resolves to false. A first load that has failed is repeated when the device is online again.
 * `reload` and `loadWith` tell the user when an old answer stands in for the site's.
 */
export function useScreenData<T>(read: () => Promise<T>, options: Options = {}) {
  const qx = useServices()
  const { $qxSite: site, $qxUtil: util } = qx
  const siteId = site.getId()
  const data = ref<T>()
  const isLoaded = ref(false)
  const isLoading = ref(false)
  const hasData = ref(false)
  const latest = new Latest()
  const { shows = [], update = (options.invalidate ?? options.shows) && load } = options
  /** When the newest load began and ended, by the logical clock. */
  let [began, ended] = [0, 0]
  let loadedAt = 0
  let isUnmounted = false
  let isRefused = false
  /** Set while a load begins that the user has not asked for, and whose failure is not shown. */
  let isUnasked = false
  /** The timer for the update after a change. */
  let changed: ReturnType<typeof setTimeout> | undefined

  /**
   * Does not tell the user of old answers. They are noted for the whole account, so one may belong to another read,
   * such as a background poll.
   */
  function load(): Promise<boolean> {
    return loadWith(read, false)
  }

  async function loadWith(readData: () => Promise<T>, tells = true): Promise<boolean> {
    if (isUnmounted) return true
    const isAsked = !isUnasked
    const isCurrent = latest.begin()
    clearTimeout(changed)
    const tellOldAnswers = watchOldAnswers(qx)
    ;[began, ended] = [tick(), Infinity]
    isLoading.value = true
    try {
      const result = await readData()
      if (isCurrent()) {
        data.value = result
        hasData.value = true
        if (tells && isAsked) tellOldAnswers()
      }
      return true
    } catch (error) {
      isRefused = isRefusal(error)
      logFailure('Could not load the screen', error)
      // A logout fails all loads until the screens are unmounted, shortly afterwards.
      if (isAsked && isCurrent() && site.getId() === siteId) {
        util.showErrorModalDefault(error, options.failure ?? 'qx.core.errorloadingcontent')
      }
      return false
    } finally {
      if (isCurrent()) {
        ended = tick()
        loadedAt = deviceTime()
        isLoading.value = false
        isLoaded.value = true
      }
    }
  }

  async function refresh(): Promise<boolean> {
    await options.invalidate?.().catch(ignore('invalidate the screen data'))
    return load()
  }

  async function reload({ invalidate = false } = {}): Promise<boolean> {
    latest.cancel()
    isLoaded.value = false
    const tellOldAnswers = watchOldAnswers(qx)
    const isGood = await (invalidate ? refresh() : load())
    if (isGood && !isUnmounted) tellOldAnswers()
    return isGood
  }

  function reloadWith(readData: () => Promise<T>): Promise<boolean> {
    isLoaded.value = false
    return loadWith(readData)
  }

  const retry = computed(() => (isLoaded.value && !hasData.value ? () => reload() : undefined))
  // What the site has refused would only be refused again.
  useEvent(qxCoreEventOnline, () => void (isRefused || open(retry.value)))
  useEvent(qxCoreEventNewerAnswer, ({ siteid, served }) => {
    if (siteid === site.getId() && served > began && served < ended) unasked(update)
  })
  useEvent(qxCoreEventChanged, ({ siteid, subjects }) => {
    if (siteid !== site.getId() || !shows.some((each) => subjects.includes(each))) return
    clearTimeout(changed)
    changed = setTimeout(() => unasked(update), settling)
  })
  whileSeen(
    () => !isLoading.value && deviceTime() - loadedAt > outdatedAfter,
    () => unasked(update),
  )

  function unasked(begin?: () => unknown) {
    isUnasked = true
    begin?.()
    isUnasked = false
  }

  // Beside a list, the first item opens by itself, and shows no error until the user chooses it.
  const opensByItself = inject(visitKey, undefined)?.isUnasked
  watch(
    () => opensByItself?.value,
    () => retry.value?.(),
  )

  function open(begin?: () => unknown) {
    if (opensByItself?.value) unasked(begin)
    else begin?.()
  }

  open(load)
  onUnmounted(() => {
    isUnmounted = true
    clearTimeout(changed)
    latest.cancel()
  })

  return {
    data,
    /** Whether the data has loaded, or failed to. False again during a `reload`. */
    isLoaded,
    isLoading,
    /** Loads again while the content stays visible, such as after a local change. */
    load,
    /** Loads again behind the spinner of `QxLoading`, such as for another group or filter. */
    reload,
    /** `load` and `reload` with another function in place of `read`, for this one time. */
    loadWith,
    reloadWith,
    /** For `QxPage`: invalidates, then loads. Undefined while the spinner shows. */
    refresh: computed(() => (isLoaded.value ? refresh : undefined)),
    /** For `QxLoading`: loads again. Defined only as long as no load has succeeded. */
    retry,
  }
}
