import type { Module } from '@/kernel/module'
import { Log } from '@/kernel/log'
import { Navigation } from '@/kernel/navigation/navigation'
import { Application } from './app'
import { watchConnection } from './connection'
import { Databases } from './database'
import { Events } from './events'
import { Host } from './host'
import { Http } from './http'
import { Language } from './language'
import { Settings, qxCoreConfigStore } from './settings'
import { InitDelegate, qxInitDelegateMaxAddonPriority } from './start'

export const core: Module = {
  name: 'qx.core',
  services: {
    $qxApp: Application,
    $qxConfig: Settings,
    $qxDB: Databases,
    $qxEvents: Events,
    $qxHost: Host,
    $qxHttp: Http,
    $qxInitDelegate: InitDelegate,
    $qxLang: Language,
    $qxLog: Log,
    $qxNavigation: Navigation,
  },
  configure(qx) {
    qx.$qxApp.registerStores([{ name: qxCoreConfigStore, keyPath: 'name' }])
    const { $qxInitDelegate: processes } = qx
    processes.registerProcess(
      'qxAppInit',
      '$qxApp.initProcess',
      qxInitDelegateMaxAddonPriority + 400,
      true,
    )
  },
  run(qx) {
    qx.$qxInitDelegate.executeInitProcesses()
    void qx.$qxApp.initProcess().then(() => qx.$qxLang.start())
    void qx.$qxApp.ready().then(() => watchConnection(qx))
  },
}
