/*
 * Adds the device screen's state in `configure` and registers the handler that opens it in `run`.
 */
import type { Module } from '@/kernel/module'
import { Airnotifier } from './airnotifier'
import { AirnotifierHandlers } from './handlers'

/** Switches push delivery on and off for each of the user's devices. */
export const airnotifier: Module = {
  name: 'qx.addons.messageoutput_airnotifier',
  services: {
    $qxaMessageOutputAirnotifier: Airnotifier,
    $qxaMessageOutputAirnotifierHandlers: AirnotifierHandlers,
  },
  configure(qx) {
    // The handler opens this state by its name and fills `title`, so both must match there.
    qx.$qxNavigation.states.add({
      name: 'site.messageoutput-airnotifier-preferences',
      path: '/messageoutput-airnotifier-preferences',
      params: { title: null },
      screen: () => import('./screens/devices.vue'),
    })
  },
  run(qx) {
    // The delegate finds the handler by the processor's name, `airnotifier`; a second one for that
    // name is refused.
    qx.$qxaMessageOutputDelegate.registerHandler(
      'qxaMessageOutputAirnotifier',
      'airnotifier',
      '$qxaMessageOutputAirnotifierHandlers.processorPreferences',
    )
  },
}
