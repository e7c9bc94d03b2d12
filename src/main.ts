import '@/theme/theme.css'
import { ignore } from '@/kernel/log'
import { boot } from '@/kernel/module'
import { loadConfiguration } from '@/core/configuration'
import { waitForHost } from '@/core/host-ready'
import { mount } from './application'
import { modules } from './modules'

// For web servers without `frame-ancestors`: a site's text could embed the password screen, for phishing.
if (window !== top) throw new Error('The application does not start in a frame.')

// No top-level await: it switches the bundler's chunk merging off. index.html shows the failure.
start().catch(reportError)

async function start() {
  const [qxCoreConfigConstants] = await Promise.all([loadConfiguration(), waitForHost()])
  const qx = boot(modules, { qxCoreConfigConstants })
  const compareClocks = () => qx.$qxWS.measurePageServer().catch(ignore('compare the clocks'))
  void compareClocks()
  addEventListener('online', compareClocks)
  await mount(qx, '#app')

  // Keeps a copy of the page for browsers that are offline. The desktop program always has its page.
  if (import.meta.env.PROD && !qx.$qxHost.isAvailable) {
    navigator.serviceWorker?.register('page-copy.js').catch(ignore('register the service worker'))
  }
}
