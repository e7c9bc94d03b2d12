/*
 * Builds the Vue application around services that exist already: plugins, services, `$t` and the
 * error handler are all set before mounting, because the first render may need them. Navigation
 * starts last.
 */
import { createApp, type App as VueApp } from 'vue'
import { IonicVue } from '@ionic/vue'
import type { Services } from '@/kernel/services'
import { provideServices } from '@/kernel/vue'
import { composedText } from '@/core/ui/forms/composed-text'
import App from './App.vue'

/** Puts the running modules on the page and opens the first screen. */
export async function mount(qx: Services, element: string | Element): Promise<VueApp> {
  const app = createApp(App)
  app.use(IonicVue, { mode: 'md', spinner: 'crescent', hardwareBackButton: false })
  app.use(composedText)
  provideServices(app, qx)
  app.config.globalProperties.$t = (key, params) => qx.$qxLang.instant(key, params)
  // Vue hands over errors from rendering, watchers and event handlers here, so they reach the
  // app's own log.
  app.config.errorHandler = (error) => qx.$qxLog.error('A screen failed.', error)
  app.mount(element)
  await qx.$qxNavigation.start('qx_login.init')
  return app
}
