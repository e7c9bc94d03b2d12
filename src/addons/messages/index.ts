/*
 * Connects messaging to the app. `configure` registers the offline store, the three screens and
 * the handlers, while `run` starts what reacts later: the periodic tasks, the listeners for login
 * and connection, and the opening of clicked notifications. Handlers are given as text, a service
 * key and a member name, so renaming a member of `MessagesHandlers` means changing its path here
 * too.
 */
import { ignore } from '@/kernel/log'
import type { Module } from '@/kernel/module'
import type { Services } from '@/kernel/services'
import { openOnClick } from '@/core/components/sidemenu/inbox'
import { qxCoreEventLogin, qxCoreEventOnlineStatusChanged } from '@/core/events'
import {
  discussionState,
  messagesState,
  preferencesState,
  qxaMessagesAddContactPriority,
  qxaMessagesBlockContactPriority,
  qxaMessagesComponent,
  qxaMessagesPreferencesPriority,
  qxaMessagesPriority,
  qxaMessagesSendMessagePriority,
} from './constants'
import { MessagesHandlers } from './handlers'
import { messagesInbox } from './inbox'
import { Messages } from './messages'
import { MessagesOffline, offlineMessagesStore } from './offline'
import { MessagesSync } from './sync'

/** Private conversations and contacts. */
export const messages: Module = {
  name: 'qx.addons.messages',
  services: {
    $qxaMessages: Messages,
    $qxaMessagesHandlers: MessagesHandlers,
    $qxaMessagesOffline: MessagesOffline,
    $qxaMessagesSync: MessagesSync,
  },
  configure(qx) {
    qx.$qxSitesFactory.registerStores([offlineMessagesStore])
    qx.$qxNavigation.states.add(
      {
        name: messagesState,
        path: '/messages',
        openedBy: 'texts',
        // The import sits in a function, so the code of a screen is loaded only when that function
        // is called.
        screen: () => import('./screens/index.vue'),
      },
      {
        name: discussionState,
        path: '/messages-discussion',
        openedBy: 'texts',
        params: { userId: null, showKeyboard: false },
        screen: () => import('./screens/discussion.vue'),
      },
      {
        name: preferencesState,
        path: '/messages-preferences',
        openedBy: 'texts',
        screen: () => import('./screens/preferences.vue'),
      },
    )
    registerHandlers(qx)
  },
  run(qx) {
    const { $qxCronDelegate: cron, $qxEvents: events } = qx
    cron.register('qxaMessagesSync', '$qxaMessagesHandlers.syncHandler')
    // The same member also serves as the menu handler below, because its object is both a menu
    // entry and a task.
    cron.register('qxaMessagesMenu', '$qxaMessagesHandlers.sideMenuNav')
    // Another account may have other rights, so what was found out about messaging is dropped on
    // login.
    events.on(qxCoreEventLogin, () => {
      qx.$qxaMessages.invalidateEnabledCache().catch(ignore('invalidate the messaging probe'))
    })
    events.on(qxCoreEventOnlineStatusChanged, (isOnline) => {
      // The event also reports going offline, when nothing can be sent.
      if (!isOnline) return
      // Nobody waits for this run, so its failure has to be caught here. Messages that were not
      // sent stay queued for a later run.
      qx.$qxaMessagesSync.syncAllDiscussions(undefined, true).catch(ignore('send queued messages'))
    })
    openOnClick(qx, messagesInbox(qx))
  },
}

function registerHandlers(qx: Services) {
  const { $qxContentLinksDelegate: links, $qxUserDelegate: profiles } = qx
  qx.$qxSideMenuDelegate.registerNavHandler(
    qxaMessagesComponent,
    '$qxaMessagesHandlers.sideMenuNav',
    qxaMessagesPriority,
  )
  // `discussionLinks` has this name in its feature text, so a rename here concerns it as well.
  profiles.registerProfileHandler(
    'qxaMessages:sendMessage',
    '$qxaMessagesHandlers.sendMessage',
    qxaMessagesSendMessagePriority,
  )
  profiles.registerProfileHandler(
    'qxaMessages:addContact',
    '$qxaMessagesHandlers.addContact',
    qxaMessagesAddContactPriority,
  )
  profiles.registerProfileHandler(
    'qxaMessages:blockContact',
    '$qxaMessagesHandlers.blockContact',
    qxaMessagesBlockContactPriority,
  )
  links.registerLinkHandler('qxaMessages:index', '$qxaMessagesHandlers.indexLinksHandler')
  links.registerLinkHandler('qxaMessages:discussion', '$qxaMessagesHandlers.discussionLinksHandler')
  qx.$qxSettingsDelegate.registerHandler(
    'qxaMessages:preferences',
    '$qxaMessagesHandlers.preferences',
    qxaMessagesPreferencesPriority,
  )
}
