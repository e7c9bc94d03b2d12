import type { HandlerSource } from '@/kernel/resolve'
import { HandlerRegistry, type Handler } from '@/core/sites/handler-registry'
import { listControllers, type EntryInitialiser } from '@/core/ui/entries'

/** What an entry of the settings list shows, and where it leads. */
export interface SettingsEntry {
  /** A language key. */
  title: string
  /** The screen that a tap opens. */
  state: string
  /** An icon from `ionicons/icons`; a gear by default. */
  icon?: string
  /** A CSS class for the row. */
  class?: string
}

/** Puts an entry into the settings list of the sites that can use it. */
export interface SettingsHandler extends Handler {
  getController(): EntryInitialiser<SettingsEntry>
}

/** The entries that features put into the settings list. */
export class SettingsDelegate extends HandlerRegistry<SettingsHandler> {
  protected override readonly kind = 'settings handler'
  protected override readonly clearsAtLogout = true

  /** Higher priorities come first. Returns false when the name is taken. */
  registerHandler(
    component: string,
    handler: HandlerSource<SettingsHandler>,
    priority = 100,
  ): boolean {
    return this.register(component, handler, priority)
  }

  getHandlers() {
    return listControllers(this.entries)
  }

  areHandlersLoaded(): boolean {
    return this.isLoaded
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxSettingsDelegate: SettingsDelegate
  }
}
