/*
 * Registers the two settings services and adds five screens to the navigation states, each behind
 * a dynamic import so that its code loads when the screen is needed.
 */
import type { Module } from '@/kernel/module'
import type { ViewState } from '@/kernel/navigation/states'
import { SettingsDelegate } from './delegate'
import { SettingsHelper } from './helper'

/**
 * The name alone fixes state and path: `qx_settings-about` becomes the state
 * `site.qx_settings-about` at `/qx_settings-about`. Renaming one breaks callers that navigate by
 * state name.
 */
const screen = (name: string, load: ViewState['screen']): ViewState => ({
  name: `site.${name}`,
  path: `/${name}`,
  screen: load,
})

/** The application's own settings, and the list that features add theirs to. */
export const settings: Module = {
  name: 'qx.core.settings',
  services: { $qxSettingsDelegate: SettingsDelegate, $qxSettingsHelper: SettingsHelper },
  configure(qx) {
    qx.$qxNavigation.states.add(
      screen('qx_settings', () => import('./screens/list.vue')),
      screen('qx_settings-about', () => import('./screens/about.vue')),
      screen('qx_settings-general', () => import('./screens/general.vue')),
      screen('qx_settings-spaceusage', () => import('./screens/space-usage.vue')),
      screen('qx_settings-synchronization', () => import('./screens/synchronization.vue')),
    )
  },
}
