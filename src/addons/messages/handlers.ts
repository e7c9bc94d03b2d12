/*
 * Builds the objects through which the rest of the app reaches messaging. The button and link
 * members delegate to their own files, while the menu entry, the synchronisation task and the
 * settings entry are put together here. The class keeps nothing but the services, and each call
 * gives a new object whose functions ask those services when they run.
 */
import { chatbubblesOutline } from 'ionicons/icons'
import type { Services } from '@/kernel/services'
import type { PeriodicTask } from '@/core/background/cron'
import type { SettingsHandler } from '@/core/components/settings/delegate'
import type { SideMenuHandler } from '@/core/components/sidemenu/delegate'
import { showUnreadBadge, unreadCheckTask } from '@/core/components/sidemenu/inbox'
import { messagesState, preferencesState } from './constants'
import { messagesInbox } from './inbox'
import { discussionLinks, indexLinks } from './links'
import { blockButton, contactButton, sendMessageButton } from './profile-buttons'

/** Milliseconds between two scheduled synchronisations. */
const syncInterval = 300000

/** The ways into messaging: the menu, profiles, links and settings. */
export class MessagesHandlers {
  constructor(private readonly qx: Services) {}

  /**
   * As arrow functions these keep `this` even when called apart from the instance; the methods
   * below need it as their receiver.
   */
  sendMessage = () => sendMessageButton(this.qx)
  addContact = () => contactButton(this.qx)
  blockContact = () => blockButton(this.qx)
  indexLinksHandler = () => indexLinks(this.qx)
  discussionLinksHandler = () => discussionLinks(this.qx)

  /** The menu entry for messages, and the periodic task behind its badge. */
  sideMenuNav(): SideMenuHandler & PeriodicTask {
    const inbox = messagesInbox(this.qx)
    // The task is spread in last, so a key of the same name in it would replace one written here.
    return {
      isEnabled: () => this.qx.$qxaMessages.isPluginEnabled(),
      getController: () => (entry) => {
        entry.icon = chatbubblesOutline
        entry.title = 'qxa.messages.messages'
        entry.state = messagesState
        entry.class = 'qxa-messages-handler'
        return showUnreadBadge(this.qx, entry, inbox)
      },
      ...unreadCheckTask(this.qx, inbox),
    }
  }

  syncHandler(): PeriodicTask {
    return {
      execute: (siteId) => this.qx.$qxaMessagesSync.syncAllDiscussions(siteId),
      catchUp: () => this.qx.$qxaMessagesSync.syncAllDiscussions(),
      // The empty filter matches a queued message to anybody, so a single one is enough to report
      // work.
      hasWaitingWork: (siteId) => this.qx.$qxaMessagesOffline.store.has({}, siteId),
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
}

/**
 * Declares only the type. The instance comes from the `services` of the module, under the same
 * key.
 */
declare module '@/kernel/services' {
  interface Services {
    $qxaMessagesHandlers: MessagesHandlers
  }
}
