import '@/theme/theme.css'
import { boot } from '@/kernel/module'
import { loadConfiguration } from '@/core/configuration'
import { mount } from './application'
import { modules } from './modules'

const qx = boot(modules, { qxCoreConfigConstants: await loadConfiguration() })
await mount(qx, '#app')

// The desktop program always has its page; a browser may lose the way to where it is served.
if (import.meta.env.PROD && !qx.$qxHost.isAvailable) {
  navigator.serviceWorker?.register('page-copy.js').catch(() => {})
}
