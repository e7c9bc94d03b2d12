import '@/theme/theme.css'
import { boot } from '@/kernel/module'
import { loadConfiguration } from '@/core/configuration'
import { mount } from './application'
import { modules } from './modules'

const qx = boot(modules, { qxCoreConfigConstants: await loadConfiguration() })
await mount(qx, '#app')
