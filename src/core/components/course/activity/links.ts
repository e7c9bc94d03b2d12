import type { Target } from '@/kernel/navigation/states'
import type { Services } from '@/kernel/services'
import type { LinkParams } from '@/core/components/contentlinks/handler'
import { findCourse } from '@/core/components/contentlinks/helper'
import type { Site } from '@/core/sites/site'
import { safeDecodeURIComponent } from '@/core/util/decoding'
import { componentOf } from './names'

export interface Link {
  url: string
  params: LinkParams
  /** The account that the link opens in, which need not be the current one. */
  site: Site
  courseId?: number
}

/** Finds the screen that a link leads to; nothing when it has opened the link by itself. */
export type OpenLink = (qx: Services, link: Link) => Promise<Target | void> | Target

export type ActivityLink = {
  pattern: RegExp
  /** A condition besides the activity being enabled. */
  isEnabled?(qx: Services, link: Link): unknown
} & (
  | { open: OpenLink }
  /** For a link that acts in place of opening a screen. Shows its own errors, and no loading overlay. */
  | { run(qx: Services, link: Link): Promise<void> }
)

export interface LinkOptions {
  /** Links besides the one to the activity's page, which a link named `index` replaces. */
  links?: Record<string, ActivityLink>
  /** Handles links to "grade.php". The function opens another user's grade; without one, the browser does. */
  gradeLink?: true | OpenLink
}

/** An `isEnabled` for links whose screen needs the course: the link names it, or the site can tell. */
export function canFindCourse(qx: Services, { site, courseId }: Link) {
  return !!courseId || qx.$qxCourse.canGetModuleWithoutCourseId(site.getId())
}

/** A link's parameter as an integer, which may be negative. Absent and 0 both give nothing. */
export function numberOf(parameter?: string): number | undefined {
  return parseInt(parameter ?? '', 10) || undefined
}

/** A link's parameter, decoded. The last one of a query still has the URL's fragment attached. */
export function textOf(parameter = ''): string {
  return safeDecodeURIComponent(parameter.split('#')[0].replaceAll('+', ' '))
}

type IsEnabled = (siteId?: string) => unknown

export function registerLinks(
  qx: Services,
  type: string,
  isPluginEnabled: IsEnabled,
  { links = {}, gradeLink }: LinkOptions,
) {
  const { $qxContentLinksDelegate: registry, $qxContentLinksHelper: helper } = qx
  const component = componentOf(type)
  if (!links.index) {
    registry.registerLinkHandler(`${component}:index`, () =>
      helper.createModuleIndexLinkHandler(component, type, { isPluginEnabled }),
    )
  }
  if (gradeLink) {
    const review = gradeLink === true ? undefined : follow.bind(null, qx, gradeLink)
    registry.registerLinkHandler(`${component}:grade`, () =>
      helper.createModuleGradeLinkHandler(component, type, { isPluginEnabled }, review),
    )
  }
  for (const [name, link] of Object.entries(links)) {
    registry.registerLinkHandler(`${component}:${name}`, () =>
      createHandler(qx, component, isPluginEnabled, link),
    )
  }
}

function createHandler(
  qx: Services,
  component: string,
  isPluginEnabled: IsEnabled,
  { pattern, isEnabled = () => true, ...does }: ActivityLink,
) {
  const feature = `$qxCourseDelegate_${component}`
  return qx.$qxContentLinkHandlerFactory.createChild(pattern, feature, false, {
    isEnabled: async (siteId, url, params, courseId) =>
      (await isPluginEnabled(siteId)) &&
      isEnabled(qx, await toLink(qx, url, params, courseId, siteId)),
    getActions: (_siteIds, url, params, courseId) => [
      {
        action: async (siteId) =>
          'open' in does
            ? follow(qx, does.open, url, params, courseId, siteId)
            : does.run(qx, await toLink(qx, url, params, courseId, siteId)),
      },
    ],
  })
}

async function follow(
  qx: Services,
  open: OpenLink,
  url: string,
  params: LinkParams,
  courseId?: number,
  siteId?: string,
) {
  let target: Target | undefined
  const find = async () => {
    target = (await open(qx, await toLink(qx, url, params, courseId, siteId))) ?? undefined
  }
  const isFound = await qx.$qxUtil.perform(find, 'qx.course.errorgetmodule')
  if (!isFound || !target) return
  // Outside of `perform`, whose loading overlay would stay while an open editor asks whether to leave.
  await qx.$qxContentLinksHelper.goInSite(target.state, target.params, siteId)
}

async function toLink(
  qx: Services,
  url: string,
  params: LinkParams,
  courseId?: number,
  siteId?: string,
): Promise<Link> {
  const site = await qx.$qxSitesManager.getSite(siteId)
  return { url, params, site, courseId: findCourse(params, courseId) }
}
