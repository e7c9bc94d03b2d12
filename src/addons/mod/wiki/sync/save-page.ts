import type { Services } from '@/kernel/services'
import type { Shown } from '@/core/components/course/activity/sync/save'
import { forDisplay } from '@/core/util/failures'
import { qxaModWikiPageCreatedEvent, type EditParams } from '../constants'
import { toIds, type SubwikiIds } from '../ids'
import type { WaitingPage } from './offline'

/** A page after a save. One that waits on the device has no id. */
export interface SavedPage extends SubwikiIds {
  pageid?: number
  pagetitle: string
}

/** Creates a page, or keeps it on the device. */
export async function createPage(
  qx: Services,
  pagetitle: string,
  content: string,
  ids: SubwikiIds,
  shown?: Shown<WaitingPage>,
): Promise<SavedPage> {
  const { $qxaModWiki: wikis } = qx
  const siteId = qx.$qxSite.getId()
  const pageid = await qx.$qxaModWikiSync.newPage(pagetitle, content, ids, shown)
  if (!pageid) return { ...ids, pagetitle }

  // The page is on the site. A failure from here on must not be reported as a failed save.
  const page = await forDisplay('read the new page', wikis.getPageContents(pageid, { siteId }))
  const saved = { ...toIds(page ?? ids), pageid, pagetitle }
  const { subwikiid } = saved
  qx.$qxEvents.trigger(qxaModWikiPageCreatedEvent, { siteid: siteId, pageid, subwikiid, pagetitle })
  return saved
}

/** The module and the course that a saved page's screen needs; undefined if the course is not known. */
export async function findPlace(qx: Services, params: EditParams, { wikiid }: SavedPage) {
  let { module } = params
  if (!module && wikiid) {
    const finding = qx.$qxCourse.getModuleBasicInfoByInstance(wikiid, 'wiki')
    module = (await forDisplay('find the module', finding)) ?? undefined
  }
  const courseid = params.courseid ?? module?.course
  return courseid && wikiid ? { module, moduleid: module?.id, courseid } : undefined
}
