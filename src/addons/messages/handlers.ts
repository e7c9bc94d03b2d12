import { chatbubblesOutline } from 'ionicons/icons'
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { PeriodicTask } from '@/core/background/schedule'
import type { SettingsHandler } from '@/core/components/settings/delegate'
import type { SideMenuHandler } from '@/core/components/sidemenu/delegate'
import { showUnreadBadge, unreadCheckTask } from '@/core/components/sidemenu/unread-badge'
import { isFalseOrZero } from '@/core/util/records'
import {
  menuFeature,
  messagesState,
  preferencesState,
  qxaMessagesComponent,
  qxaMessagesPushSimulationComponent,
  qxaMessagesReadChangedEvent,
  qxaMessagesReadCronEvent,
} from './constants'
import { toOneLine } from './format'
import { discussionLinks, indexLinks } from './links'
import { blockButton, contactButton, sendMessageButton } from './profile-buttons'
import type { Message } from './records'

/** Milliseconds between two scheduled synchronisations. */
const syncInterval = 300000

/** The ways into messaging: the menu, profiles, links, settings and notifications. */
export class MessagesHandlers {
  constructor(private readonly qx: Services) {}

  sendMessage = () => sendMessageButton(this.qx)
  addContact = () => contactButton(this.qx)
  blockContact = () => blockButton(this.qx)
  indexLinksHandler = () => indexLinks(this.qx)
  discussionLinksHandler = () => discussionLinks(this.qx)

  /** Both the menu entry and the periodic task behind its badge. */
  sideMenuNav(): SideMenuHandler & PeriodicTask {
    const { $qxaMessages: messages } = this.qx
    return {
      isEnabled: () => messages.isPluginEnabled(),
      getController: () => (entry) => {
        entry.icon = chatbubblesOutline
        entry.title = 'qxa.messages.messages'
        entry.state = messagesState
        entry.class = 'qxa-messages-handler'
        if (!messages.isMessageCountEnabled(true)) return
        return showUnreadBadge(this.qx, entry, {
          addon: qxaMessagesComponent,
          count: (siteId) => messages.getUnreadConversationsCount(undefined, siteId),
          events: [qxaMessagesReadChangedEvent, qxaMessagesReadCronEvent],
          isOwnPush: ({ notif }) => isFalseOrZero(notif),
        })
      },
      ...unreadCheckTask(this.qx, {
        announce: (siteid) => this.#announceCheck(siteid),
        checkNewItems: (siteId) => this.#checkNewMessages(siteId),
        hasCountFunction: () => messages.isMessageCountEnabled(),
      }),
    }
  }

  syncHandler(): PeriodicTask {
    return {
      execute: (siteId) => this.qx.$qxaMessagesSync.syncAllDiscussions(siteId),
      getInterval: () => syncInterval,
    }
  }

  preferences(): SettingsHandler {
    return {
      isEnabled: () => this.qx.$qxaMessages.isMessagePreferencesEnabled(),
      getController: () => (entry) => {
        entry.icon = chatbubblesOutline
        entry.title = 'qxa.messages.messagepreferences'
        entry.class = 'qxa-messages-messagepreferences-handler'
        entry.state = preferencesState
      },
    }
  }

  /** Opens the conversation list of the site that a clicked push or notification is from. */
  async notificationClicked(siteId?: string): Promise<void> {
    const { $qxaMessages: messages, $qxSitesManager: sites } = this.qx
    await this.qx.$qxApp.ready()
    await messages.isMessagingEnabledForSite(siteId)
    if (await sites.isFeatureDisabled(menuFeature, siteId)) return
    await messages.invalidateDiscussionsCache(siteId).catch(ignore('invalidate the conversations'))
    await this.qx.$qxNavigation.go('redirect', { siteid: siteId, state: messagesState })
  }

  async fetchMessages(siteId: string): Promise<Message[]> {
    return (await this.qx.$qxaMessages.getUnreadReceivedMessages(true, false, true, siteId))
      .messages
  }

  async getTitleAndText({ userfromfullname: title, text }: Message) {
    const plain = this.qx.$qxText.formatText(toOneLine(text), true, true)
    return { title, text: await plain.catch(() => text) }
  }

  #announceCheck(siteid?: string) {
    const { $qxaMessages: messages, $qxEvents: events } = this.qx
    if (!messages.isMessageCountEnabled(true)) return
    // Otherwise the badge could count a message that the cached list does not show.
    messages.invalidateDiscussionsCache(siteid).catch(ignore('invalidate the conversations'))
    events.trigger(qxaMessagesReadCronEvent, { siteid })
  }

  #checkNewMessages(siteId?: string): Promise<void> {
    return this.qx.$qxEmulatorHelper.checkNewNotifications(
      qxaMessagesPushSimulationComponent,
      (id) => this.fetchMessages(id),
      (message) => this.getTitleAndText(message),
      siteId,
      'milliseconds',
    )
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaMessagesHandlers: MessagesHandlers
  }
}
