export const qxaMessagesComponent = 'qxaMessages'
/** The component of the desktop notifications that stand in for message pushes. */
export const qxaMessagesPushSimulationComponent = 'qxaMessagesPushSimulation'
export const qxaMessagesOfflineMessagesStore = 'qxa_messages_offline_messages'

export const qxaMessagesLimitMessages = 50
export const qxaMessagesLimitSearchMessages = 50
/** Milliseconds between two polls of an open conversation. */
export const qxaMessagesPollInterval = 10000

export const qxaMessagesPriority = 600
export const qxaMessagesSendMessagePriority = 1000
export const qxaMessagesAddContactPriority = 800
export const qxaMessagesBlockContactPriority = 600
export const qxaMessagesPreferencesPriority = 600

export const messagesState = 'site.messages'
export const discussionState = 'site.messages-discussion'
export const preferencesState = 'site.messages-preferences'

/** The name by which a site switches the menu entry off. */
export const menuFeature = '$qxSideMenuDelegate_qxaMessages'

export const qxaMessagesNewMessageEvent = 'qxa-messages_new_message'
export const qxaMessagesReadChangedEvent = 'qxa-messages_read_changed'
export const qxaMessagesReadCronEvent = 'qxa-messages_read_cron'
export const qxaMessagesAutomSyncedEvent = 'qxa_messages_autom_synced'
export const qxaMessagesDiscussionLoadedEvent = 'qxa_messages_discussion_loaded'
export const qxaMessagesDiscussionLeftEvent = 'qxa_messages_discussion_left'
/** Triggered when a profile's contact or block button was used, which may change the other button. */
export const addUpdatedEvent = 'qxaMessagesHandlers:addUpdated'
export const blockUpdatedEvent = 'qxaMessagesHandlers:blockUpdated'

declare module '@/core/events' {
  interface EventMap {
    /** A conversation's last message; "" and 0 when it has none. */
    [qxaMessagesNewMessageEvent]: {
      siteid: string
      userid: number
      message: string
      timecreated: number
    }
    /** `userid` names the partner whose messages were marked read. */
    [qxaMessagesReadChangedEvent]: { siteid: string; userid?: number }
    /** Without `siteid` it is about the current site. */
    [qxaMessagesReadCronEvent]: { siteid?: string }
    [qxaMessagesAutomSyncedEvent]: { siteid: string; userid: number; warnings: string[] }
    [qxaMessagesDiscussionLoadedEvent]: { userId: number; canDelete: boolean }
    [qxaMessagesDiscussionLeftEvent]: void
    [addUpdatedEvent]: void
    [blockUpdatedEvent]: void
  }
}
