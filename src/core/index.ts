import type { Module } from '@/kernel/module'
import { Log } from '@/kernel/log'
import { Navigation } from '@/kernel/navigation/navigation'
import { AddonManager } from './addons'
import { Application } from './app'
import { backgroundServices, configureBackground, startBackground } from './background'
import { watchConnection } from './connection'
import { Databases } from './database'
import { Events } from './events'
import { Filepool, configureFilepool, startFilepool } from './filepool'
import { FileSystem } from './files'
import { Host } from './host'
import { Http } from './http'
import { Language } from './language'
import { Settings, qxCoreConfigStore } from './settings'
import { CurrentSite } from './sites/current-site'
import { followCustomTexts } from './sites/custom-texts'
import { SitesFactory } from './sites/factory'
import { FileSession } from './sites/file-session'
import { Groups } from './sites/groups'
import { SitesManager, qxCoreCurrentSiteStore } from './sites/manager'
import { qxCoreSitesStore } from './sites/stored-sites'
import { WebServices } from './sites/transport'
import { redirectState } from './redirect/redirect'
import { watchScreen } from './screen'
import { InitDelegate, qxInitDelegateMaxAddonPriority } from './start'
import { Texts } from './text'
import { Overlays } from './ui/overlays/overlays'
import { UtilitiesService } from './util'

export const core: Module = {
  name: 'qx.core',
  services: {
    ...backgroundServices,
    $qxAddonManager: AddonManager,
    $qxApp: Application,
    $qxConfig: Settings,
    $qxDB: Databases,
    $qxEvents: Events,
    $qxFilepool: Filepool,
    $qxFileSession: FileSession,
    $qxFS: FileSystem,
    $qxGroups: Groups,
    $qxHost: Host,
    $qxHttp: Http,
    $qxInitDelegate: InitDelegate,
    $qxLang: Language,
    $qxLog: Log,
    $qxNavigation: Navigation,
    $qxOverlays: Overlays,
    $qxSite: CurrentSite,
    $qxSitesFactory: SitesFactory,
    $qxSitesManager: SitesManager,
    $qxText: Texts,
    $qxUtil: UtilitiesService,
    $qxWS: WebServices,
  },
  configure(qx) {
    qx.$qxApp.registerStores([
      { name: qxCoreConfigStore, keyPath: 'name' },
      { name: qxCoreSitesStore, keyPath: 'id' },
      { name: qxCoreCurrentSiteStore, keyPath: 'id' },
    ])
    configureBackground(qx)
    configureFilepool(qx)
    qx.$qxNavigation.states.add(redirectState)
    qx.$qxNavigation.hasRoomBeside = () => qx.$qxApp.isTablet()
    const { $qxInitDelegate: processes } = qx
    processes.registerProcess(
      'qxAppInit',
      '$qxApp.initProcess',
      qxInitDelegateMaxAddonPriority + 400,
      true,
    )
    processes.registerProcess(
      'qxFSClearTmp',
      '$qxFS.clearTmpFolder',
      qxInitDelegateMaxAddonPriority + 150,
    )
  },
  run(qx) {
    startBackground(qx)
    startFilepool(qx)
    followCustomTexts(qx)
    qx.$qxInitDelegate.executeInitProcesses()
    void qx.$qxApp.initProcess().then(() => {
      watchScreen(qx)
      return qx.$qxLang.start()
    })
    void qx.$qxApp.ready().then(() => watchConnection(qx))
  },
}
