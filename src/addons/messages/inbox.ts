/*
 * Describes messaging to the shared inbox code, which handles the menu badge, the unread check and
 * clicks on notifications. The functions pass the site on to the services and keep no state, so
 * several callers can each build an inbox of their own.
 */
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { isMessagePush } from '@/core/background/notifications/pushes'
import type { Inbox } from '@/core/components/sidemenu/inbox'
import {
  messagesState,
  qxaMessagesComponent,
  qxaMessagesPushSimulationComponent,
  qxaMessagesReadChangedEvent,
  qxaMessagesReadCronEvent,
} from './constants'
import type { Message } from './records'

export function messagesInbox(qx: Services): Inbox {
  const fetchMessages = async (siteId: string) =>
    (await qx.$qxaMessages.getUnreadReceivedMessages(true, false, true, siteId)).messages

  // A text that cannot be formatted is shown as it came, so one bad message does not stop the
  // notification.
  const getTitleAndText = async ({ userfromfullname, text }: Message) => ({
    title: qx.$qxText.plain(userfromfullname),
    text: await qx.$qxText
      .formatText(text, true, true)
      .catch(ignore('format a message', () => text)),
  })

  return {
    addon: qxaMessagesComponent,
    state: messagesState,
    simulationComponent: qxaMessagesPushSimulationComponent,
    readEvent: qxaMessagesReadChangedEvent,
    cronEvent: qxaMessagesReadCronEvent,
    isOwnPush: isMessagePush,
    assertEnabled: (siteId) => qx.$qxaMessages.isMessagingEnabledForSite(siteId),
    canCount: (useFallback) => qx.$qxaMessages.isMessageCountEnabled(useFallback),
    count: (siteId) => qx.$qxaMessages.getUnreadConversationsCount(undefined, siteId),
    invalidateList: (siteId) => qx.$qxaMessages.invalidateDiscussionsCache(siteId),
    // `MessageLists` records the last received message under this same component, so the constant
    // has to be the same in both places.
    checkNewItems: (siteId) =>
      qx.$qxEmulatorHelper.checkNewNotifications(
        qxaMessagesPushSimulationComponent,
        fetchMessages,
        getTitleAndText,
        siteId,
        'milliseconds',
      ),
  }
}
