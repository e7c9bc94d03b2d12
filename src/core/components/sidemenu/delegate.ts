import type { HandlerSource } from '@/kernel/resolve'
import { HandlerRegistry, type Handler } from '@/core/sites/handler-registry'
import { listControllers, type EntryInitialiser } from '@/core/ui/entries'

/** What an entry of the side menu shows, and where it leads. */
export interface SideMenuEntry {
  /** An icon from `ionicons/icons`, or the URL of an SVG. */
  icon: string
  /** A language key. */
  title: string
  /** The screen that a tap opens. */
  state: string
  /** A CSS class for the row. */
  class?: string
  /** Such as an unread count; hidden when 0 or empty. */
  badge?: number | string
  /** Shows a spinner in place of the badge. */
  loading?: boolean
}

/**
 * Puts an entry into the side menu of the sites that can use it:
 *
 *   sideMenuNav: SideMenuHandler = {
 *     isEnabled: () => this.qx.$qxaMessages.isPluginEnabled(),
 *     getController: () => (entry) => {
 *       const { $qxEvents: events, $qxaMessages: messages } = this.qx
 *       const count = async () => (entry.badge = await messages.countUnread())
 *       Object.assign(entry, { icon: chatbubblesOutline, title: 'qxa.messages.messages', state: 'site.messages' })
 *       void count()
 *       const observer = events.on(qxaMessagesReadChangedEvent, count)
 *       return () => observer.off()
 *     },
 *   }
 */
export interface SideMenuHandler extends Handler {
  getController(): EntryInitialiser<SideMenuEntry>
}

/** The entries that features put into the side menu. */
export class SideMenuDelegate extends HandlerRegistry<SideMenuHandler> {
  protected override readonly kind = 'navigation handler'
  protected override readonly clearsAtLogout = true

  protected override featureName(key: string): string {
    return `$qxSideMenuDelegate_${key}`
  }

  /** Higher priorities come first. Returns false when the name is taken. */
  registerNavHandler(
    addon: string,
    handler: HandlerSource<SideMenuHandler>,
    priority?: number,
  ): boolean {
    return this.register(addon, handler, priority)
  }

  updateNavHandlers(): Promise<true> {
    return this.updateHandlers()
  }

  getNavHandlers() {
    return listControllers(this.entries)
  }

  areNavHandlersLoaded(): boolean {
    return this.isLoaded
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxSideMenuDelegate: SideMenuDelegate
  }
}
