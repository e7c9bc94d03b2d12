/*
 * Prepares what a conversation screen shows and ties it to the life of that screen. A
 * `Conversation` holds the rows; this code opens it, polls it, reloads it after a synchronisation
 * and closes it at the end. The partner's profile is fetched alongside and may arrive later or not
 * at all. Call it during component setup, as its watchers belong to the component.
 */
import { computed, shallowRef, watch } from 'vue'
import { ignore } from '@/kernel/log'
import { useView } from '@/kernel/navigation/view'
import { useServices } from '@/kernel/vue'
import type { UserSummary } from '@/core/components/user/wire'
import { useAttention } from '@/core/ui/attention'
import { useEvent } from '@/core/ui/events'
import {
  qxaMessagesAutomSyncedEvent,
  qxaMessagesDiscussionLeftEvent,
  qxaMessagesDiscussionLoadedEvent,
  qxaMessagesPollInterval,
} from '../constants'
import { partnerOf } from '../records'
import { Conversation } from './conversation'

/** Opens the conversation with a user, and keeps it up to date while its screen is shown. */
export function useConversation(userId: number) {
  const qx = useServices()
  const { $qxApp: app, $qxEvents: events } = qx
  // The callback uses `conversation` before the next line has created it, which works only because
  // it runs later.
  const isSeen = useAttention(() => conversation.markMessagesAsRead())
  const conversation = new Conversation(qx, userId, isSeen)
  const { rows, isLoaded, isListed } = conversation
  const { isUnasked } = useView().visit
  const partner = shallowRef<UserSummary>()

  const title = computed(() => {
    const first = rows.value[0]?.record
    // Until the profile arrives, or if it fails, the name comes from the first row's record. An
    // empty conversation has no title until then.
    return partner.value?.fullname || (first && partnerOf(first, qx.$qxSite.getUserId() ?? 0)[1])
  })
  const siteAllowsDeleting = qx.$qxaMessages.canDeleteMessages()
  const canDelete = computed(() => siteAllowsDeleting && rows.value.some(({ record }) => record))

  void conversation.open(!isUnasked.value)
  watch(isUnasked, () => isLoaded.value && !isListed.value && conversation.open())
  qx.$qxUser
    .getProfile(userId, undefined, true)
    .then((user) => (partner.value = user), ignore('look up the partner'))

  usePolling(userId, () => isLoaded.value && conversation.poll())
  useEvent(qxaMessagesAutomSyncedEvent, ({ siteid, userid }) => {
    if (siteid === conversation.siteId && userid === userId) void conversation.showSynchronised()
  })
  watch([isLoaded, canDelete], () => {
    // Runs again when `canDelete` changes, so that listeners on a tablet get the new value.
    if (!isLoaded.value || !app.isTablet()) return
    events.trigger(qxaMessagesDiscussionLoadedEvent, { userId, canDelete: canDelete.value })
  })
  useView().onDestroyed(() => {
    conversation.close()
    if (app.isTablet()) events.trigger(qxaMessagesDiscussionLeftEvent)
  })

  return { conversation, partner, title, canDelete }
}

/** Polls except while another screen covers this one: new messages would be marked as read unseen. */
function usePolling(userId: number, poll: () => unknown) {
  const { $qxClock: clock, $qxLog } = useServices()
  const log = $qxLog.getInstance('qxaMessagesDiscussionCtrl')
  const view = useView()
  let cancel: (() => void) | undefined

  function setPolling() {
    // `??=` allows one timer at a time, however often the view is entered.
    cancel ??= clock.after(qxaMessagesPollInterval, () => {
      log.debug(`Polling new messages for discussion with user ${userId}`)
      // Cleared first, or `setPolling` would keep the spent timer and polling would end. The next
      // round is set before `poll`, so an error there does not stop it.
      cancel = undefined
      setPolling()
      poll()
    })
  }

  function unsetPolling() {
    if (cancel) log.debug(`Cancelling polling for conversation with user ${userId}`)
    cancel?.()
    cancel = undefined
  }

  setPolling()
  view.onEntered(setPolling)
  view.onLeft(unsetPolling)
  view.onDestroyed(unsetPolling)
}
