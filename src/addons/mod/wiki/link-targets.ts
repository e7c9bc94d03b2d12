/*
 * Turns a wiki link into the state and parameters of the screen to open. A page link needs the
 * page itself to be read first, an edit link is converted from its parameters alone, and a link to
 * a new page is completed from the wiki on screen where that is possible.
 */
import { ignore } from '@/kernel/log'
import type { Target } from '@/kernel/navigation/states'
import type { Services } from '@/kernel/services'
import { textOf, type Link } from '@/core/components/course/activity/links'
import { wordsFor } from '@/core/util/failures'
import { editState, pageState, type EditParams, type PageParams } from './constants'
import { wikiIdOf } from './history'
import { idsOf, toIds } from './ids'

export async function pageTarget(qx: Services, link: Link): Promise<Target> {
  const siteId = link.site.getId()
  const page = await qx.$qxaModWiki
    .getPageContents(parseInt(link.params.pageid, 10), { siteId })
    .catch((error) =>
      Promise.reject(wordsFor(error) || qx.$qxLang.instant('qxa.mod_wiki.errorloadingpage')),
    )
  // When the link does not tell its course, the page's `wikiid` leads to the module and that to
  // the course. A failure here rejects the whole target.
  const courseid =
    link.courseId ??
    (await qx.$qxCourse.getModuleBasicInfoByInstance(page.wikiid, 'wiki', siteId)).course
  const action = link.url.includes('/mod/wiki/map.php') ? 'map' : 'page'
  return {
    state: pageState,
    params: { courseid, ...toIds(page), pageid: page.id, pagetitle: page.title, action },
  }
}

export async function createTarget(qx: Services, link: Link): Promise<Target> {
  const subwikiid = parseInt(link.params.swid, 10)
  // Ids on screen belong to the current site, so a link to another site must not be completed from
  // them.
  const shown = link.site.getId() === qx.$qxSite.getId() ? qx.$qxNavigation.current : undefined
  const place =
    shown?.name === pageState
      ? await findInWiki(qx, shown.params, subwikiid).catch(ignore('find the subwiki'))
      : undefined
  const courseid = link.courseId ?? place?.module?.course ?? shown?.params.courseid
  const pagetitle = textOf(link.params.title)
  // `place` is spread first, so the link's own values win. When nothing was found it is undefined
  // and adds nothing.
  return { state: editState, params: { ...place, courseid, subwikiid, pagetitle } }
}

export function editTarget({ params, courseId }: Link): Target {
  const section = textOf(params.section)
  return {
    state: editState,
    params: { courseid: courseId, pageid: parseInt(params.pageid, 10), section },
  }
}

/**
 * Completes a link, which names only the subwiki's id. When that belongs to the wiki on screen, this adds the
 * module and the other ids, without which no screen would find the page while it waits.
 */
async function findInWiki(
  qx: Services,
  shown: Partial<PageParams>,
  subwikiId: number,
): Promise<EditParams | undefined> {
  const wikiId = wikiIdOf(shown)
  if (!wikiId) return undefined
  const subwiki = (await qx.$qxaModWiki.getSubwikis(wikiId)).find(({ id }) => id === subwikiId)
  if (!subwiki) return undefined
  // Read only when the screen has no module, as after being opened by a link. If the read fails,
  // the ids are still returned.
  const findModule = () => qx.$qxCourse.getModuleBasicInfoByInstance(wikiId, 'wiki')
  const module = shown.module ?? (await findModule().catch(ignore('find the module'))) ?? undefined
  return { ...idsOf(subwiki), module, moduleid: module?.id }
}
