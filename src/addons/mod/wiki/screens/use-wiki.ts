import { ref, shallowReactive } from 'vue'
import { ignore } from '@/kernel/log'
import { useView } from '@/kernel/navigation/view'
import { useServices } from '@/kernel/vue'
import type { Reading } from '@/core/components/course/activity/service'
import type { Synced } from '@/core/components/course/activity/sync/sync'
import { useActivity } from '@/core/components/course/activity/use-activity'
import type { CourseModule } from '@/core/components/course/types'
import { escapeHTML } from '@/core/text/markup'
import { useEvent } from '@/core/ui/events'
import { editState, qxaModWikiPageCreatedEvent, type PageParams } from '../constants'
import { isSameSubwiki, toIds } from '../ids'
import { readWiki, type ShownWiki, type Wanted } from './read'
import { toItem, type PageOutcomes, type SubwikiItem } from '../sync/sync'
import type { WikiRecord } from '../wire'

/** Loads one page of a wiki, and follows a waiting page until the site takes or refuses it. */
export function useWiki(params: PageParams) {
  const qx = useServices()
  const { $qxaModWiki: wikis, $qxaModWikiSync: sync } = qx
  const { courseid: courseId } = params
  /** A link brings no module; the first load completes it. */
  const module = shallowReactive<CourseModule>({
    ...(params.module ?? { id: 0, name: '', modname: 'wiki', instance: params.wikiid ?? 0 }),
  })
  /** Why the site has refused the waiting page on screen. After that, nothing is loaded any more. */
  const pageWarning = ref('')
  const isNamed = (params.subwikiid ?? params.userid ?? params.groupid) !== undefined
  const named = isNamed ? toIds(params) : undefined
  let createdId: number | undefined

  const activity = useActivity({
    module,
    courseId,
    find(how) {
      // Reads the subwikis in parallel with the wiki's own record, so that `read` finds them in the cache.
      if (module.instance)
        wikis.getSubwikis(module.instance, how).catch(ignore('read the subwikis'))
      if (!module.id) return wikis.getWiki(courseId, module.instance, 'id', how)
      void qx.$qxGroups.getGroupChoice(module.id, false)
      return wikis.getWiki(courseId, module.id, 'coursemodule', how)
    },
    read,
    // Also drops the list of subwikis that the service keeps in memory.
    invalidate: async (wiki) => wiki && wikis.invalidateSubwikis(wiki.id),
    title: (wiki, shown) =>
      escapeHTML(shown?.page?.title || params.pagetitle) || module.name || wiki?.title,
    sync: { service: sync, item: ({ id }) => toItem({ wikiid: id }), onSynced },
    logView,
    checksCompletion: false,
    retry: 'unfound',
    failure: 'qxa.mod_wiki.errorgetwiki',
  })

  /** What to load. Once loaded, the screen stays with its subwiki and its page. */
  function wanted(): Wanted {
    const { subwiki = named, page } = activity.data ?? {}
    const pageid = page?.id ?? createdId ?? params.pageid
    return { subwiki, pageid, pagetitle: page?.title ?? params.pagetitle }
  }

  async function read(wiki: WikiRecord, how: Reading): Promise<ShownWiki> {
    if (pageWarning.value && activity.data) return activity.data
    const [shown] = await Promise.all([readWiki(qx, wiki, wanted(), how), completeModule(wiki)])
    // Pages that were stored without their wiki's id leave their warnings under the subwiki.
    if (shown.subwiki) void sync.showSyncWarnings([shown.subwiki.subwikiid])
    return shown
  }

  async function completeModule({ coursemodule, course }: WikiRecord) {
    if (module.url) return
    Object.assign(module, await qx.$qxCourse.getModule(coursemodule, course, undefined, true))
  }

  async function logView(wiki: WikiRecord, { page }: ShownWiki): Promise<void> {
    if (page?.id) return wikis.logPageView(page.id)
    if (page || params.pagetitle) return
    await wikis.logView(wiki.id)
    activity.checkCompletion()
  }

  // After an edit, shows the saved page at once, as the cached answers have it already.
  useView().onEntered(({ back, other }) => {
    if (!back || other?.state !== editState) return
    activity.checkCompletion()
    void activity.load({ cache: 'at-once', sync: true })
  })

  function onSynced({ created, discarded }: Synced<PageOutcomes>, item: SubwikiItem): void {
    const { subwiki, pageid, pagetitle } = wanted()
    if (pageid || !subwiki || !isSameSubwiki(item, subwiki)) return
    createdId = created?.find(({ title }) => title === pagetitle)?.pageid
    pageWarning.value ||= discarded?.find(({ title }) => title === pagetitle)?.warning ?? ''
  }

  // The event cannot tell apart subwikis that had no id, so the load finds the page by its title.
  useEvent(qxaModWikiPageCreatedEvent, async (event) => {
    const { pageid, pagetitle } = wanted()
    if (pageid || event.pagetitle !== pagetitle || event.siteid !== qx.$qxSite.getId()) return
    await activity.load({ sync: true })
    if (wanted().pageid !== event.pageid) return
    await wikis.logPageView(event.pageid).catch(ignore('log the view'))
  })

  return { activity, pageWarning }
}
