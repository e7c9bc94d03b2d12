/*
 * Assembles the core of the application: one base module that provides the shared services,
 * exported in a list with the background, file pool and migration modules. Its `configure`
 * registers database stores, navigation hooks and start-up processes with those services. Its
 * `run` subscribes to events about accounts, then executes the start-up processes. Language
 * loading, screen watching and connection watching hang on promises of the application service, so
 * `run` returns without waiting for them.
 */
import type { Module } from '@/kernel/module'
import { ignore, Log } from '@/kernel/log'
import { Navigation } from '@/kernel/navigation/navigation'
import { AddonManager } from './remote-addons'
import { Application } from './app'
import { background } from './background'
import { watchConnection } from './connection'
import { Databases } from './database'
import {
  Events,
  qxCoreEventAccountEnded,
  qxCoreEventLogout,
  qxCoreEventSiteChangedElsewhere,
} from './events'
import { filepool } from './filepool'
import { FileSystem } from './files'
import { clearTmpAtStart } from './files/clear-tmp'
import { FileSession } from './files/file-session'
import { Host } from './host'
import { Http } from './http'
import { Language } from './language'
import { migration, sitesFile } from './migration'
import { Settings, qxCoreConfigStore } from './settings'
import { CurrentSite } from './sites/accounts/current-site'
import { followCustomTexts } from './sites/custom-texts'
import { SitesFactory } from './sites/accounts/factory'
import { Groups } from './sites/groups'
import { SitesManager, qxCoreCurrentSiteStore } from './sites/accounts/manager'
import { qxCoreSitesStore } from './sites/accounts/stored-sites'
import { WebServices } from './sites/calls/web-services'
import { Changes } from './sites/changes'
import { redirectState } from './redirect/redirect'
import { watchScreen } from './screen'
import { InitDelegate, qxInitDelegateMaxAddonPriority } from './start'
import { Texts } from './text'
import { reportLostPictures } from './ui/forms/pasted-pictures'
import { disableSuggestions } from './ui/forms/suggestions'
import { Overlays } from './ui/overlays/overlays'
import { Utilities } from './util-service'

/**
 * The keys are the names under which the hooks below, and other modules, reach the services on
 * `qx`.
 */
const base: Module = {
  name: 'qx.core',
  services: {
    $qxAddonManager: AddonManager,
    $qxApp: Application,
    $qxChanges: Changes,
    $qxConfig: Settings,
    $qxDB: Databases,
    $qxEvents: Events,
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
    $qxUtil: Utilities,
    $qxWS: WebServices,
  },
  configure(qx) {
    // The key path names the property that identifies a record, so settings are stored by name,
    // and sites by id.
    qx.$qxApp.registerStores([
      { name: qxCoreConfigStore, keyPath: 'name' },
      { name: qxCoreSitesStore, keyPath: 'id', indexes: [{ name: 'loggedout' }] },
      { name: qxCoreCurrentSiteStore, keyPath: 'id' },
    ])
    qx.$qxNavigation.states.add(redirectState)
    // A function rather than a value, so that each question gets the answer for the screen as it
    // is then.
    qx.$qxNavigation.hasRoomBeside = () => qx.$qxApp.isTablet()
    qx.$qxNavigation.on('failure', () => qx.$qxUtil.showErrorModal('qx.core.networkerrormsg', true))
    const { $qxInitDelegate: processes } = qx
    // Both core processes get priorities above the maximum for add-ons: this one by 400, the
    // clearing of temporary files by 150.
    processes.registerProcess(
      'qxAppInit',
      () => qx.$qxApp.initProcess(),
      qxInitDelegateMaxAddonPriority + 400,
      true,
    )
    processes.registerProcess(
      'qxFSClearTmp',
      () => clearTmpAtStart(qx),
      qxInitDelegateMaxAddonPriority + 150,
    )
  },
  run(qx) {
    followCustomTexts(qx)
    qx.$qxEvents.on(qxCoreEventLogout, () => qx.$qxUtil.endSession())
    // Copies opened from the account's folder exist only through the desktop's main process.
    // Elsewhere `Host.call` would reject, so the handler returns first.
    qx.$qxEvents.on(qxCoreEventAccountEnded, (site) => {
      const folder = qx.$qxFS.getSiteFolder(site.getId())
      if (!qx.$qxApp.isDesktop()) return
      qx.$qxHost.call('discardCopies', folder).catch(ignore('delete opened copies'))
    })
    // The handler does not wait for the manager, so the `catch` keeps a failure from becoming an
    // unhandled rejection.
    qx.$qxEvents.on(qxCoreEventSiteChangedElsewhere, (siteId) => {
      qx.$qxSitesManager.followOtherWindow(siteId).catch(ignore('follow another window'))
    })
    disableSuggestions()
    reportLostPictures(qx)
    // Starts what was registered, so registrations have to be made before this call.
    qx.$qxInitDelegate.executeInitProcesses()
    // Load the language files without waiting for the other start-up processes.
    void qx.$qxApp.initProcess().then(() => {
      // Runs once the application's own initialisation has resolved. Returning the promise of
      // `start` keeps the language loading part of this chain.
      watchScreen(qx)
      return qx.$qxLang.start()
    })
    void qx.$qxApp.ready().then(() => watchConnection(qx))
  },
}

/** The modules that all others depend on. */
export const core: Module[] = [base, background, filepool, migration, sitesFile]
