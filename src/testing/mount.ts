/*
 * Mounts a component in an application of its own. Plugins, services, the visit and `$t` are set
 * up before `mount`, because setup and the first render may already use them. Call it only while a
 * test runs: `onTestFinished` needs one.
 */
import { createApp, type Component } from 'vue'
import { IonicVue } from '@ionic/vue'
import { onTestFinished } from 'vitest'
import type { Services } from '@/kernel/services'
import { composedText } from '@/core/ui/forms/composed-text'
import { provideServices } from '@/kernel/vue'
import { visitKey } from '@/kernel/navigation/view'
import { Visit } from '@/kernel/navigation/visit'

/** Mounts a component inside a stub visit, for the duration of one test. */
export function mountForTest(qx: Services, component: Component, list?: Visit): HTMLElement {
  const host = document.body.appendChild(document.createElement('div'))
  const app = createApp(component)
  const state = { name: 'test', path: '/test' }
  app.use(IonicVue, { mode: 'md' })
  app.use(composedText)
  provideServices(app, qx)
  app.provide(visitKey, new Visit(`test${++count}`, state, {}, component, false, list))
  app.config.globalProperties.$t = (key, params) => qx.$qxLang.instant(key, params)
  app.mount(host)
  onTestFinished(() => {
    app.unmount()
    host.remove()
  })
  return host
}

/**
 * Initialised when the module loads, before a test can call the function above; visits get the ids
 * `test1`, `test2` and so on.
 */
let count = 0
