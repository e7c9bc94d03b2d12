import { computed, onUnmounted, ref, watch } from 'vue'
import { Latest } from '@/kernel/latest'
import { ignore } from '@/kernel/log'
import { useServices } from '@/kernel/vue'
import { isMessagePush, onPushReceived } from '@/core/background/notifications/pushes'
import { useEvent } from '@/core/ui/events'
import { useScreenData } from '@/core/ui/page/screen-data'
import {
  qxaMessagesAutomSyncedEvent,
  qxaMessagesComponent,
  qxaMessagesLimitMessages as limit,
  qxaMessagesNewMessageEvent,
  qxaMessagesReadChangedEvent,
  qxaMessagesReadCronEvent,
} from '../constants'
import type { Discussion } from '../records'

/** The most messages read in each direction to fill the list: a few friends may have written for years. */
const mostMessages = 16 * limit

/** The conversation list, newest first, kept up to date by events and pushes. */
export function useDiscussions() {
  const qx = useServices()
  const { $qxaMessages: messages } = qx
  const siteId = qx.$qxSite.getId() ?? ''
  /** At first the list that the device knows is shown, and corrected once the site has answered. */
  let whileAsking = true
  const { data, isLoaded, load, reload, refresh, retry } = useScreenData(
    async () => {
      const { discussions } = await messages.readDiscussions(limit, { whileAsking })
      whileAsking = false
      return discussions
    },
    {
      invalidate: () => messages.invalidateDiscussionsCache(siteId),
      failure: 'qxa.messages.errorwhileretrievingdiscussions',
    },
  )
  /** All conversations read so far. `data` has only the newest messages, which may all be from one friend. */
  const shown = ref<Record<number, Discussion>>({})
  const discussions = computed(() =>
    Object.values(shown.value).sort((a, b) => b.message.timecreated - a.message.timecreated),
  )
  watch(data, (newest) => (shown.value = { ...shown.value, ...newest }))
  // The messages do not wait for pictures that only the site has. A list that is read again keeps those it had.
  watch(shown, (listed, before) => {
    for (const discussion of Object.values(listed)) {
      const known = before[discussion.message.user]
      discussion.fullname ||= known?.fullname ?? ''
      discussion.profileimageurl ||= known?.profileimageurl ?? ''
    }
    messages.getDiscussionsUserImg(listed, siteId).catch(ignore('look up the partners'))
  })
  /** Set once the site has answered, or cannot: until then, the newest conversation may be missing. */
  const isSettled = ref(false)

  /** Reads on until the list is filled, nothing is older, or it has taken some hundred messages. */
  async function readOlder() {
    const isCurrent = latest.begin()
    for (let count = limit, isDone = false; !isDone; count *= 4) {
      const { discussions, isWhole } = await messages.readDiscussions(count)
      if (!isCurrent()) return
      isDone = isWhole || Object.keys(discussions).length >= limit || count >= mostMessages
      shown.value = isDone ? discussions : { ...shown.value, ...discussions }
      isSettled.value = true
    }
  }
  const latest = new Latest()
  const showOlder = () =>
    void readOlder()
      .catch(ignore('read the older conversations'))
      .finally(() => (isSettled.value = true))
  watch(data, showOlder, { once: true })
  onUnmounted(() => latest.cancel())

  const refreshData = () => (refresh.value ? refresh.value() : reload({ invalidate: true }))

  useEvent(qxaMessagesNewMessageEvent, ({ siteid, userid, message, timecreated }) => {
    if (siteid !== siteId) return
    const discussion = shown.value[userid]
    // A time of 0 means that the conversation's last message was deleted.
    if (!timecreated) delete shown.value[userid]
    else if (discussion) Object.assign(discussion.message, { message, timecreated })
    else void refreshData()
  })
  useEvent(qxaMessagesReadChangedEvent, ({ siteid, userid = 0 }) => {
    const discussion = siteid === siteId && shown.value[userid]
    if (discussion) discussion.unread = false
  })
  useEvent(qxaMessagesReadCronEvent, ({ siteid = siteId }) => {
    if (siteid === siteId) void refreshData()
  })
  useEvent(qxaMessagesAutomSyncedEvent, async ({ siteid = siteId }) => {
    if (siteid !== siteId) return
    await refreshData()
    // Reads the whole list, since a conversation whose only message was refused has to go.
    showOlder()
  })
  onUnmounted(
    onPushReceived(qx, 'qxaMessages:discussions', (data) => {
      if (isMessagePush(data) && data.site === siteId) void refreshData()
    }),
  )
  // Not the desktop program's `resume` message, which comes whenever the window gets the focus.
  const resume = () => void refreshData()
  document.addEventListener('resume', resume)
  onUnmounted(() => document.removeEventListener('resume', resume))

  /** Shows warnings here, not in the conversation: one whose only message was refused has no row to open. */
  const showWarnings = () =>
    void qx.$qxSyncWarnings.show(siteId, [{ component: qxaMessagesComponent }])
  showWarnings()
  useEvent(qxaMessagesAutomSyncedEvent, showWarnings)

  /** Loads the list again, and has the menu's badge counted again. */
  async function refreshByUser() {
    await refreshData()
    showOlder()
    qx.$qxEvents.trigger(qxaMessagesReadChangedEvent, { siteid: siteId })
  }

  return { discussions, isLoaded, isSettled, load, retry, refresh: refreshByUser }
}
