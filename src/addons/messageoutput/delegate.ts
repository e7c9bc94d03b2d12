import type { HandlerSource } from '@/kernel/resolve'
import { HandlerRegistry, type Handler } from '@/core/sites/handler-registry'

/** A way of delivery, as the site's notification preferences list it. */
export interface Processor {
  name: string
  displayname: string
}

/** Supplies the settings screen of one processor. */
export interface MessageOutputHandler extends Handler {
  /** The language key of the entry that opens the screen. */
  getPreferenceLabel?(): string
  openPreferencesView(processor: Processor): unknown
}

/** The processors whose own settings the application can edit, by processor name. */
export class MessageOutputDelegate extends HandlerRegistry<MessageOutputHandler> {
  protected override readonly kind = 'message output handler'

  /** Returns false, and keeps the first handler, when the processor has one already. */
  registerHandler(
    _addon: string,
    processorName: string,
    handler: HandlerSource<MessageOutputHandler>,
  ): boolean {
    if (!this.register(processorName, handler)) return false
    if (this.qx.$qxSitesManager.getCurrentSite()) void this.updatePreferenceHandlers()
    return true
  }

  updatePreferenceHandlers(): Promise<true> {
    return this.updateHandlers()
  }

  /** Whether a processor has a settings screen. Reactive, since handlers may come while a screen is open. */
  hasHandler(processorName: string): boolean {
    return this.entries.some(({ key }) => key === processorName)
  }

  getPreferenceLabel(processorName: string): string {
    const key = this.get(processorName)?.getPreferenceLabel?.()
    return this.qx.$qxLang.instant(key ?? 'qx.settings.processorsettings')
  }

  openPreferencesViewFor(processor: Processor) {
    this.get(processor.name)?.openPreferencesView(processor)
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaMessageOutputDelegate: MessageOutputDelegate
  }
}
