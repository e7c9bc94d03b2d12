import { afterEach, beforeEach, vi } from 'vitest'
import { page } from 'vitest/browser'
import { ignore } from '@/kernel/log'
import type { Module } from '@/kernel/module'
import type { Services } from '@/kernel/services'
import { WaitingStore } from '@/core/background/waiting-store'
import { stateOf } from '@/core/components/course/activity/names'
import { qxCoreEventOnlineStatusChanged } from '@/core/events'
import { openApplication } from './application'
import { bootForTest, usualModules } from './boot'
import { openSignedIn, waitForState } from './screens'
import { forgetSites } from './signed-in'

/**
 * Gives every test of a file the whole application with the student signed in:
 *
 *   const app = setUpActivityTests()
 *   test('…', async () => { await app.openActivity(125); app.goOffline(); await app.restart() })
 */
export function setUpActivityTests(moreModules: Module[] = []): TestApplication {
  const app = new TestApplication([...usualModules, ...moreModules])
  beforeEach(() => app.start())
  afterEach(async () => {
    vi.restoreAllMocks()
    app.qx.$qxSyncBlock.clearAllBlocks()
    await forgetSites(app.qx)
  })
  return app
}

/** The real clock, also while a test mocks `Date.now`. */
const deviceTime = Date.now

class TestApplication {
  #qx?: Services
  /** The seconds by which `passTime` has put the clocks forward. */
  #elapsed = 0

  constructor(private readonly modules: Module[]) {}

  /** The running instance's services. Do not hold on to them across a restart. */
  get qx(): Services {
    if (!this.#qx) throw new Error('The application runs only within a test.')
    return this.#qx
  }

  async start() {
    this.#elapsed = 0
    await page.viewport(400, 800)
    this.#qx = bootForTest({ modules: this.modules })
    await openSignedIn(this.qx)
    await this.#loadHandlers()
  }

  /** Starts anew with only what is stored. The connection stays as it is. */
  async restart() {
    this.qx.$qxSyncBlock.clearAllBlocks()
    this.#qx = bootForTest({ modules: this.modules })
    await openApplication(this.qx)
    await waitForState(this.qx, 'site.myoverview')
    await this.#loadHandlers()
  }

  /** Ends the application as when a phone discards its tab in the background. */
  async discardTab() {
    document.dispatchEvent(new Event('visibilitychange'))
    const kept = { ...sessionStorage }
    await this.restart()
    Object.assign(sessionStorage, kept)
  }

  /** Ends the application in the middle of `save`, just before `save` removes the record that it replaces. */
  async endDuring(save: () => Promise<unknown>) {
    const end = Promise.withResolvers<void>()
    vi.spyOn(WaitingStore.prototype, 'remove').mockImplementation(() => {
      end.resolve()
      return new Promise(() => {})
    })
    await Promise.race([end.promise, save().catch(ignore('save'))])
    await this.crash()
  }

  /** Ends the application in the middle of what it does, and starts it anew. */
  async crash() {
    // A window that ends writes nothing more, and the browser releases its locks.
    this.qx.$qxSite.getDb()?.close()
    const { held = [] } = await navigator.locks.query()
    for (const { name = '' } of held) await navigator.locks.request(name, { steal: true }, () => {})
    await this.restart()
  }

  /**
   * Lets time pass, by the clocks of the device and of the site. `performance.now()` goes on as usual: the
   * application compares it with the `timeStamp` of events.
   */
  passTime(seconds: number) {
    this.#elapsed += seconds
    const { $qxSite: site, $qxWS: calls } = this.qx
    if (vi.isMockFunction(calls.getSiteTime)) return
    const siteTime = calls.getSiteTime.bind(calls)
    const url = site.getURL() ?? ''
    // From here on the site's clock does not follow the device's.
    calls.noteSiteTime(url, siteTime(url))
    vi.spyOn(calls, 'getSiteTime').mockImplementation((each) => siteTime(each) + this.#elapsed)
    vi.spyOn(Date, 'now').mockImplementation(() => deviceTime() + this.#elapsed * 1000)
  }

  /** A module of the practice site, as its course lists it. */
  findModule(moduleId: number) {
    return this.qx.$qxCourse.getModule(moduleId)
  }

  /** Opens a module's index screen. Offline it finds only modules that it has found before. */
  async openActivity(moduleId: number) {
    const module = await this.findModule(moduleId)
    await this.qx.$qxNavigation.go(stateOf(module.modname), { module, courseid: module.course })
  }

  goOffline() {
    this.#setOnline(false)
  }

  /** Starts no periodic task, so that the test decides when work is sent. */
  goOnline() {
    vi.spyOn(this.qx.$qxCronDelegate, 'catchUp').mockResolvedValue()
    this.#setOnline(true)
  }

  #setOnline(isOnline: boolean) {
    vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(isOnline)
    this.qx.$qxEvents.trigger(qxCoreEventOnlineStatusChanged, isOnline)
  }

  async #loadHandlers() {
    const { $qxCourseDelegate: rows, $qxCoursePrefetchDelegate: downloads } = this.qx
    await Promise.all([rows.updateHandlers(), downloads.updateHandlers()])
  }
}
