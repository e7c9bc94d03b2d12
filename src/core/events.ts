import type { Services } from '@/kernel/services'
import { copy } from '@/core/util/records'
import type { PackageStatus } from './constants'
import type { Site } from './sites/site'

export const qxCoreEventLogin = 'qx_login'
export const qxCoreEventLogout = 'qx_logout'
/** An account was logged out for good, or deleted: from now on nothing of it may be seen. */
export const qxCoreEventAccountEnded = 'qx_account_ended'
export const qxCoreEventSiteAdded = 'qx_site_added'
export const qxCoreEventSiteUpdated = 'qx_site_updated'
export const qxCoreEventSiteDeleted = 'qx_site_deleted'
export const qxCoreEventSessionExpired = 'qx_session_expired'
export const qxCoreEventSessionRenewed = 'qx_session_renewed'
export const qxCoreEventUserDeleted = 'qx_user_deleted'
export const qxCoreEventPasswordChangeForced = 'qx_password_change_forced'
export const qxCoreEventUserNotFullySetup = 'qx_user_not_fully_setup'
export const qxCoreEventSitePolicyNotAgreed = 'qx_site_policy_not_agreed'
export const qxCoreEventOnline = 'qx_online'
export const qxCoreEventSiteBack = 'qx_site_back'
export const qxCoreEventNewerAnswer = 'qx_newer_answer'
export const qxCoreEventOnlineStatusChanged = 'qx_online_status_changed'
export const qxCoreEventKeyboardShow = 'qx_keyboard_show'
export const qxCoreEventKeyboardHide = 'qx_keyboard_hide'
export const qxCoreEventRemoteAddonsLoaded = 'qx_remote_addons_loaded'
export const qxCoreEventPackageStatusChanged = 'qx_package_status_changed'
export const qxCoreEventSectionStatusChanged = 'qx_section_status_changed'
export const qxCoreEventCompletionModuleViewed = 'qx_completion_module_viewed'
export const qxCoreEventLanguageChanged = 'qx_language_changed'
export const qxCoreEventNotificationSoundChanged = 'qx_notification_sound_changed'
export const qxCoreEventQueueEmpty = 'qx_queue_empty'
export const qxCoreEventSyncWarningsStored = 'qx_sync_warnings_stored'
/** Another window has changed the stored record of an account, or has removed it. */
export const qxCoreEventSiteChangedElsewhere = 'qx_site_changed_elsewhere'
/** Another window has logged the current account out, or deleted it. It is still current here. */
export const qxCoreEventLoggedOutElsewhere = 'qx_logged_out_elsewhere'

/** The on-screen keyboard has opened; its height is in pixels. */
export type KeyboardShown = CustomEvent<{ keyboardHeight: number }>

/** The payload of each event. Modules add theirs by declaration merging. */
export interface EventMap {
  [qxCoreEventLogin]: void
  /** The site's id. The account may still open without a password. */
  [qxCoreEventLogout]: string
  [qxCoreEventAccountEnded]: Site
  [qxCoreEventSiteAdded]: string
  [qxCoreEventSiteUpdated]: string
  [qxCoreEventSiteDeleted]: Site
  /** `statename` and `stateparams` name the screen to return to. */
  [qxCoreEventSessionExpired]: {
    siteid: string
    statename?: string
    stateparams?: Record<string, unknown>
  }
  /** The user has signed in again after the token had expired. */
  [qxCoreEventSessionRenewed]: string
  /** `params` are those of the call that failed. */
  [qxCoreEventUserDeleted]: { siteid: string; params: Record<string, unknown> }
  [qxCoreEventPasswordChangeForced]: string
  [qxCoreEventUserNotFullySetup]: string
  [qxCoreEventSitePolicyNotAgreed]: string
  [qxCoreEventOnline]: void
  /**
   * The site of this id can be asked again: it answers after calls have failed, or the device is online
   * again.
   */
  [qxCoreEventSiteBack]: string
  /** A read got an old answer at the logical time `served`, and the site has since sent a different one. */
  [qxCoreEventNewerAnswer]: { siteid: string; served: number }
  [qxCoreEventOnlineStatusChanged]: boolean
  [qxCoreEventKeyboardShow]: KeyboardShown
  [qxCoreEventKeyboardHide]: Event
  [qxCoreEventRemoteAddonsLoaded]: void
  [qxCoreEventPackageStatusChanged]: {
    siteid: string
    component: string
    componentId: string | number
    status: PackageStatus
  }
  [qxCoreEventSectionStatusChanged]: { sectionid?: number; siteid: string }
  /** The course's id. */
  [qxCoreEventCompletionModuleViewed]: number
  [qxCoreEventLanguageChanged]: void
  [qxCoreEventNotificationSoundChanged]: boolean
  [qxCoreEventQueueEmpty]: void
  [qxCoreEventSyncWarningsStored]: { siteid: string }
  [qxCoreEventSiteChangedElsewhere]: string
  [qxCoreEventLoggedOutElsewhere]: Site
}

type Payload<E extends keyof EventMap> = EventMap[E] extends void ? [] : [data: EventMap[E]]

export interface Observer {
  /** Ends the subscription. */
  off(): void
}

type Listener = (data: never) => void

/** An event as one window tells it to the others. */
interface WindowMessage {
  event: keyof EventMap
  data: unknown
}

/** The application's event bus. Its windows share the storage but no memory, so some events go to all of them. */
export class Events {
  readonly #listeners = new Map<string, Set<{ listener: Listener }>>()
  readonly #otherWindows = new BroadcastChannel('events')

  constructor(private readonly qx: Services) {
    this.#otherWindows.onmessage = ({ data }) => this.receive(data)
  }

  on<E extends keyof EventMap>(event: E, listener: (data: EventMap[E]) => void): Observer {
    const subscription = { listener }
    const subscriptions = this.#listeners.get(event) ?? new Set()
    this.#listeners.set(event, subscriptions.add(subscription))
    return { off: () => subscriptions.delete(subscription) }
  }

  /** Calls the listeners synchronously. One that throws does not stop the others. */
  trigger<E extends keyof EventMap>(event: E, ...[data]: Payload<E>) {
    for (const { listener } of [...(this.#listeners.get(event) ?? [])]) {
      try {
        listener(data as never)
      } catch (error) {
        this.qx.$qxLog.getInstance('$qxEvents').error(`A listener of '${event}' failed.`, error)
      }
    }
  }

  /** Triggers the event in the other windows only. Its data must be plain. */
  triggerElsewhere<E extends keyof EventMap>(event: E, ...[data]: Payload<E>) {
    this.#otherWindows.postMessage({ event, data: copy(data) } satisfies WindowMessage)
  }

  /** Triggers the event in this window and in the others. */
  triggerEverywhere<E extends keyof EventMap>(event: E, ...payload: Payload<E>) {
    this.trigger(event, ...payload)
    this.triggerElsewhere(event, ...payload)
  }

  /** Handles an event from another window. */
  receive({ event, data }: WindowMessage) {
    this.trigger(event, data as never)
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxEvents: Events
  }
}
