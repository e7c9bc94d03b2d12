import { reportModuleView } from '@/core/components/course/activity/report-view'
import { ActivityService, type Reading } from '@/core/components/course/activity/service'
import type { CourseModule } from '@/core/components/course/types'
import { limitTo } from '@/core/util/promises'
import { isValidURL } from '@/core/util/urls'
import { generateLauncher, openLauncher } from './launcher'
import type { LaunchData, LaunchParameter, LtiRecord } from './wire'

const qxaModLtiComponent = 'qxaModLti'

/** External tools, which are entered by a form post that the site has signed. */
export class Lti extends ActivityService<LtiRecord> {
  readonly component = qxaModLtiComponent
  protected override readonly needs = [
    'mod_lti_get_ltis_by_courses',
    'mod_lti_get_tool_launch_data',
  ]

  /** One launch at a time, since all of them write to the same file. */
  readonly #inTurn = limitTo(1)

  /** The ids of the modules whose launch is under way. */
  readonly #launching = new Set<number>()

  /** A module's tool. If the site lists several for one module, the last counts. */
  async getLti(courseId: number, moduleId: number): Promise<LtiRecord> {
    const tools = await this.list(courseId)
    return (
      tools?.findLast(({ coursemodule }) => Number(coursemodule) === Number(moduleId)) ??
      Promise.reject()
    )
  }

  /** The data to launch a tool with. Never cached: the tool accepts it only once. */
  async getLtiLaunchData(toolid: number): Promise<LaunchData> {
    const preSets = { getFromCache: false, saveToCache: false, emergencyCache: false }
    const data = await (await this.site()).read('mod_lti_get_tool_launch_data', { toolid }, preSets)
    return data.endpoint ? data : Promise.reject()
  }

  /** Launches a module's tool for the row or the screen, reports the view, and shows a failure. */
  async launchModule(module: CourseModule, courseId: number): Promise<void> {
    // A double tap would share one answer of the site, and the tool would refuse its second use.
    if (this.#launching.has(module.id)) return
    this.#launching.add(module.id)
    const { $qxSitesManager: sites, $qxUtil: util } = this.qx
    await util.perform(async () => {
      const { id } = await sites.forCurrentUser(this.getLti(courseId, module.id))
      const { endpoint, parameters } = await sites.forCurrentUser(this.getLtiLaunchData(id))
      reportModuleView(this.qx, module, courseId, this.logView(id))
      await this.launch(endpoint, parameters)
    }, 'qxa.mod_lti.errorgetlti')
    this.#launching.delete(module.id)
  }

  /** Opens a tool with its parameters. Without a file system, opens only its address. */
  async launch(url: string, parameters: LaunchParameter[]): Promise<void> {
    const { $qxFS: files, $qxLang: language, $qxUtil: util } = this.qx
    if (!isValidURL(url)) return language.translateAndReject('qxa.mod_lti.errorinvalidlaunchurl')
    if (!files.isAvailable()) return void util.openInApp(url)
    await this.#inTurn(() => openLauncher(this.qx, generateLauncher(url, parameters)))
  }

  async logView(ltiid: number): Promise<void> {
    if (!ltiid) return Promise.reject()
    await this.report('mod_lti_view_lti', { ltiid })
  }

  invalidateLti(courseId: number, siteId?: string): Promise<void> {
    return this.invalidate([this.listKeyOf(courseId)], siteId)
  }

  protected invalidateAnswers(_moduleId: number, courseId: number, siteId: string) {
    return this.invalidateLti(courseId, siteId)
  }

  protected list(courseId: number, how?: Reading) {
    return this.readList('mod_lti_get_ltis_by_courses', 'ltis', courseId, how)
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModLti: Lti
  }
}
