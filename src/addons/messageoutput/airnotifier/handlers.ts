/*
 * Leads from a processor's entry in the preferences to the device screen, handing over the
 * processor's `displayname` as that screen's `title`.
 */
import type { Services } from '@/kernel/services'
import type { MessageOutputHandler } from '../delegate'

export class AirnotifierHandlers {
  constructor(private readonly qx: Services) {}

  readonly processorPreferences: MessageOutputHandler = {
    // True only if the site offers both functions, listing devices and switching them.
    isEnabled: () => this.qx.$qxaMessageOutputAirnotifier.isEnabled(),
    getPreferenceLabel: () => 'qxa.messageoutput_airnotifier.processorsettingsdesc',
    openPreferencesView: ({ displayname: title }) =>
      this.qx.$qxNavigation.go('site.messageoutput-airnotifier-preferences', { title }),
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaMessageOutputAirnotifierHandlers: AirnotifierHandlers
  }
}
