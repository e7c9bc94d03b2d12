import { computed, onUnmounted, ref } from 'vue'
import { ignore } from '@/kernel/log'
import { useView } from '@/kernel/navigation/view'
import type { Services } from '@/kernel/services'
import { useServices } from '@/kernel/vue'
import { isNotificationPush, onPushReceived } from '@/core/background/notifications/pushes'
import { useAttention } from '@/core/ui/attention'
import { useEvent } from '@/core/ui/events'
import { useScreenData } from '@/core/ui/page/screen-data'
import { promiseWorks } from '@/core/util/promises'
import { qxaNotificationsReadChangedEvent, qxaNotificationsReadCronEvent } from '../constants'
import type { SiteNotification } from '../format'
import { NotificationPager } from '../pager'

const failure = 'qxa.notifications.errorgetnotifications'

function createPager(qx: Services, siteId: string | undefined, isShown: () => boolean) {
  const { $qxaNotifications: service, $qxEvents: events } = qx
  return new NotificationPager<SiteNotification>({
    getUnread: (offset, limit, mustBeNew) =>
      service.getUnreadNotifications(offset, limit, true, false, mustBeNew, siteId),
    getRead: (offset, limit) =>
      service.getReadNotifications(offset, limit, true, false, false, siteId),
    keyOf: ({ useridfrom, timecreated, contexturl, mobiletext }) =>
      [useridfrom, timecreated, contexturl, mobiletext].join('#'),
    async markRead(unread) {
      if (!isShown()) return 0
      const marks = unread.map(({ id }) => promiseWorks(service.markNotificationRead(id, siteId)))
      const marked = (await Promise.all(marks)).filter(Boolean).length
      await service.invalidateNotificationsList(siteId).catch(ignore('invalidate the list'))
      events.triggerEverywhere(qxaNotificationsReadChangedEvent, { siteid: siteId })
      return marked
    },
  })
}

/** The state of the list screen: its pages, and the occasions on which it loads again. */
export function useNotificationList() {
  const qx = useServices()
  const view = useView()
  const siteId = qx.$qxSite.getId()
  /** How many notifications an automatic update has to load, so that the list does not get shorter. */
  let lengthToKeep = 0
  let isOutdated = false
  const isSeen = useAttention(() => isOutdated && update())
  let pager = createPager(qx, siteId, isShown)
  const canLoadMore = ref(false)

  async function readFromStart() {
    const minLength = lengthToKeep
    const former = pager
    const own = (pager = createPager(qx, siteId, isShown))
    canLoadMore.value = false
    try {
      const notifications = await own.next()
      while (notifications.length < minLength && own.canLoadMore) {
        notifications.push(...(await own.next()))
      }
      return notifications
    } catch (error) {
      // The old list stays on screen, so "Load more" needs the old pager again.
      if (pager === own) pager = former
      throw error
    } finally {
      canLoadMore.value = pager.canLoadMore
    }
  }

  async function invalidate() {
    await pager.settled()
    await qx.$qxaNotifications.invalidateNotificationsList(siteId)
  }

  const screen = useScreenData(readFromStart, {
    invalidate,
    failure,
    update(): unknown {
      lengthToKeep = list.value?.length ?? 0
      return screen.load()
    },
  })
  const { data: list, isLoaded, refresh, retry } = screen

  async function loadMore() {
    // If a refresh replaces the array meanwhile, this page goes into the old one, which nobody sees.
    const shown = list.value
    try {
      shown?.push(...(await pager.next()))
    } finally {
      canLoadMore.value = pager.canLoadMore
    }
  }

  /** Whether the user sees the list. If not, it loads later, since loading marks everything as read. */
  function isShown(): boolean {
    isOutdated = !isSeen()
    return !isOutdated
  }

  function update() {
    if (!isShown()) return
    lengthToKeep = list.value?.length ?? 0
    void refresh.value?.()
  }

  useEvent(qxaNotificationsReadCronEvent, ({ siteid }) => {
    if (!siteid || siteid === siteId) update()
  })
  onUnmounted(
    onPushReceived(qx, 'qxaNotifications:discussions', (data) => {
      if (isNotificationPush(data) && data.site === siteId) update()
    }),
  )
  view.onEntered(({ back }) => back && update())

  return {
    notifications: computed(() => list.value ?? []),
    canLoadMore,
    loadMore,
    isLoaded,
    refresh,
    retry,
  }
}
