import '@/theme/theme.css'
import { boot } from '@/kernel/module'
import { loadConfiguration } from '@/core/configuration'
import { mount } from '@/application'
import { modules } from '@/modules'
import { gallery } from './gallery'

/**
 * The shared components with believable content, to look at while working on them: `gallery.html`
 * of the development server. Each file in `groups/` is a page of it. Nobody has to sign in here.
 */
const withoutSignIn = modules.map((module) =>
  module.name === 'qx.core.login' ? { name: module.name, services: module.services } : module,
)
const qx = boot([...withoutSignIn, gallery], { qxCoreConfigConstants: await loadConfiguration() })
// Otherwise a component that opens a screen of the application would clear the view stack, and the way back.
Object.assign(qx.$qxNavigation.states.get('site') ?? {}, { clearsHistory: false })
location.hash ||= '#/gallery/index'
await mount(qx, '#app')
