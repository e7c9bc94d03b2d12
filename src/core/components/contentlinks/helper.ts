import { ignore, logFailure } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { Params } from '@/kernel/navigation/states'
import { filterEnabledSites } from '@/core/util/promises'
import type {
  ContentLinkHandler,
  LinkAction,
  LinkOperations,
  LinkParams,
  OfferedAction,
} from './handler'
import { confirmOtherSite, openLaunchLink, readLaunchLink } from './launch-link'

/** What the module link handlers need from an activity's main service. */
export interface ModuleService {
  /** Whether the activity is available in a site; assumed when the method is missing. */
  isPluginEnabled?(siteId?: string): unknown
}

/** Shows the grade of another user, for activities that have a screen for it. */
export type GotoReview = (
  url: string,
  params: LinkParams,
  courseId: number | undefined,
  siteId: string | undefined,
) => unknown

const chooseSiteState = 'qx_contentlinks.choosesite'

/** Opens links inside the application, in the right account. */
export class ContentLinksHelper {
  readonly filterSupportedSites = filterEnabledSites

  constructor(private readonly qx: Services) {}

  /** Makes the handler of links to one activity's page, such as ".../mod/forum/view.php?id=5". */
  createModuleIndexLinkHandler(
    addon: string,
    modName: string,
    service: ModuleService,
  ): ContentLinkHandler {
    return this.#makeModuleHandler(
      'view',
      addon,
      modName,
      service,
      (siteIds, url, params, courseId) => this.treatModuleIndexUrl(siteIds, url, params, courseId),
    )
  }

  /** Makes the handler of links to an activity's grades. `gotoReview` shows the grades of other users. */
  createModuleGradeLinkHandler(
    addon: string,
    modName: string,
    service: ModuleService,
    gotoReview?: GotoReview,
  ): ContentLinkHandler {
    return this.#makeModuleHandler(
      'grade',
      addon,
      modName,
      service,
      (siteIds, url, params, courseId) =>
        this.treatModuleGradeUrl(siteIds, url, params, courseId, gotoReview),
    )
  }

  /** Whether links to an activity open here. Without a course id, the site has to tell the course. */
  async isModuleIndexEnabled(
    service: ModuleService,
    siteId?: string,
    courseId?: number,
  ): Promise<boolean> {
    if (service.isPluginEnabled && !(await service.isPluginEnabled(siteId))) return false
    return !!courseId || this.qx.$qxCourse.canGetModuleWithoutCourseId(siteId)
  }

  treatModuleIndexUrl(
    _siteIds: string[],
    _url: string,
    params: LinkParams,
    courseId?: number,
  ): OfferedAction[] {
    return [{ action: (siteId) => this.#openModule(params, siteId, courseId) }]
  }

  treatModuleGradeUrl(
    _siteIds: string[],
    url: string,
    params: LinkParams,
    courseId?: number,
    gotoReview?: GotoReview,
  ): OfferedAction[] {
    const action = async (siteId?: string) => {
      const loading = this.qx.$qxUtil.showModalLoading()
      let opening: unknown
      try {
        const site = await this.qx.$qxSitesManager.getSite(siteId)
        if (!params.userid || Number(params.userid) === site.getUserId()) {
          opening = this.#openModule(params, siteId, courseId)
        } else if (gotoReview) {
          opening = gotoReview(url, params, findCourse(params, courseId), siteId)
        } else await site.openInBrowserWithAutoLogin(url)
      } catch (error) {
        ignore('open the grade link')(error)
      } finally {
        loading.dismiss()
      }
      await opening
    }
    return [{ action }]
  }

  getFirstValidAction(actions: (LinkAction | undefined)[] | undefined): LinkAction | undefined {
    return actions?.find((action) => action?.sites?.length && typeof action.action === 'function')
  }

  /** Opens a screen in an account, the current one when none is given. */
  goInSite(state: string, params: Params = {}, siteId?: string): Promise<boolean> {
    const { $qxNavigation: navigation, $qxSitesManager: sites } = this.qx
    const isHere = !siteId || siteId === sites.getCurrentSite()?.getId()
    return isHere
      ? navigation.go(state, params)
      : navigation.go('redirect', { siteid: siteId, state, params })
  }

  goToChooseSite(url: string): Promise<boolean> {
    return this.qx.$qxNavigation.go(chooseSiteState, { url }, { root: true })
  }

  /** Runs a link's action. An account that is logged out signs in first, since most actions ask the site. */
  async openInAccount(url: string, { action }: LinkAction, siteId: string): Promise<void> {
    const isLoggedOut = (await this.qx.$qxSitesManager.getSite(siteId)).isLoggedOut()
    await (isLoggedOut
      ? this.qx.$qxNavigation.go('redirect', {
          siteid: siteId,
          state: chooseSiteState,
          params: { url },
        })
      : action(siteId))
  }

  /** Opens a link inside the application. Resolves to false when no handler takes it. */
  async handleLink(url: string, username?: string): Promise<boolean> {
    const { $qxContentLinksDelegate: links, $qxSitesManager: sites } = this.qx
    const user = sites.getCurrentSite()
    const actions = await links
      .getActionsFor(url, undefined, username)
      .catch(ignore('find the actions of a link', () => []))
    // If the user has changed meanwhile, the link is dropped: it was not meant for the new one.
    if (user && sites.getCurrentSite() !== user) return true
    const action = this.getFirstValidAction(actions)
    if (!action) return false
    const current = user?.getId()
    const staysInAccount = !current || (action.sites.length === 1 && action.sites[0] === current)
    void this.#run(action, url, staysInAccount)
    return true
  }

  /** Handles a launch URL of the custom scheme. Returns whether it was a content link. */
  handleCustomUrl(launchUrl: string): boolean {
    const link = readLaunchLink(launchUrl, this.qx.qxCoreConfigConstants.customurlscheme)
    if (link) void openLaunchLink(this.qx, link)
    return !!link
  }

  async #run(action: LinkAction, url: string, staysInAccount: boolean): Promise<void> {
    if (!staysInAccount && !(await confirmOtherSite(this.qx))) return
    try {
      const [siteId, ...others] = action.sites
      await (others.length ? this.goToChooseSite(url) : this.openInAccount(url, action, siteId))
    } catch (error) {
      logFailure('A link could not open', error)
    }
  }

  #makeModuleHandler(
    page: 'view' | 'grade',
    addon: string,
    modName: string,
    service: ModuleService,
    getActions: LinkOperations['getActions'],
  ): ContentLinkHandler {
    return this.qx.$qxContentLinkHandlerFactory.createChild(
      `/mod/${modName}/${page}.php.*([&?]id=\\d+)`,
      `$qxCourseDelegate_${addon}`,
      false,
      {
        isEnabled: (siteId, _url, params, courseId) =>
          this.isModuleIndexEnabled(service, siteId, findCourse(params, courseId)),
        getActions,
      },
    )
  }

  /** Opens an activity. A failure needs no message here, because `navigateToModule` has shown one. */
  async #openModule(params: LinkParams, siteId?: string, courseId?: number): Promise<void> {
    const moduleId = parseInt(params.id, 10)
    await this.qx.$qxCourseHelper
      .navigateToModule(moduleId, siteId, findCourse(params, courseId))
      .catch(ignore('open the module'))
  }
}

/** The course in which the link was found, or else the one in its query. */
export function findCourse(params: LinkParams, courseId?: number): number | undefined {
  return courseId || parseInt(params.courseid || params.cid, 10) || undefined
}

declare module '@/kernel/services' {
  interface Services {
    $qxContentLinksHelper: ContentLinksHelper
  }
}
