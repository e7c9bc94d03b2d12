/*
 * Keeps what a glossary's screen shows: the first page of the chosen list, the further pages and
 * the entries that wait on the device. `browse` sets the choice and reloads; `read` then fetches
 * the first page and labels it with the choice that it was read for. `shown` lets the result
 * through only while that is still the current choice, and paging, waiting entries and `retry` all
 * depend on it.
 */
import { computed, shallowRef, toRaw } from 'vue'
import { useServices } from '@/kernel/vue'
import type { Reading } from '@/core/components/course/activity/service'
import { useActivity, type ActivityParams } from '@/core/components/course/activity/use-activity'
import { usePaging, type Page } from '@/core/ui/page/paging'
import { readBesideWaiting } from '@/core/util-service/beside-waiting'
import { wordsFor } from '@/core/util/failures'
import { awaitsQuery, keyOf, listOf, toSections, type Browsing } from '../browse'
import { qxaModGlossaryLimitEntriesNum as pageSize } from '../constants'
import type { Entry, GlossaryRecord } from '../wire'

/** The state of a glossary's screen: one list of its entries at a time, and those that wait. */
export function useGlossary({ module, courseid: courseId }: ActivityParams) {
  const qx = useServices()
  const { $qxaModGlossary: glossaries } = qx
  const userid = qx.$qxSite.getUserId() ?? 0
  // Shallow, so that the value stays the very object passed to `browse`, which `shown` compares by
  // identity.
  const browsing = shallowRef<Browsing>({ mode: 'letter_all', query: '' })

  const activity = useActivity({
    module,
    courseId,
    find: (how) => glossaries.getGlossary(courseId, module.id, how),
    read,
    sync: { service: qx.$qxaModGlossarySync, item: ({ id }) => ({ instance: id, userid }) },
    // Reports the list that is chosen when the view is logged, which need not be the alphabetical
    // one.
    logView: ({ id }) => glossaries.logView(id, listOf(browsing.value).viewMode),
    failure: 'qxa.mod_glossary.errorloadingglossary',
  })
  /** The list on screen. None after a failed change of the mode or the query: the old one would mislead. */
  const shown = computed(() =>
    toRaw(activity.data?.browsing) === browsing.value ? activity.data : undefined,
  )
  const paging = usePaging(() => shown.value?.firstPage, readFurtherPage, keyOf)

  async function read(glossary: GlossaryRecord, how: Reading) {
    // Kept in a constant, because the user may choose another list while this one is being read.
    // The result then has the older choice, and `shown` leaves it out.
    const chosen = browsing.value
    // Not awaited yet, so that the device and the site are read side by side.
    const listing = qx.$qxaModGlossaryOffline.list({ glossaryid: glossary.id, userid })
    const noPage = { items: [], canLoadMore: false }
    const [firstPage, waiting] = await Promise.all([
      readBesideWaiting(qx, readPage(glossary.id, chosen, 0, how), listing, noPage),
      listing,
    ])
    waiting.sort((a, b) => b.concept.localeCompare(a.concept))
    return { glossary, browsing: chosen, firstPage, waiting }
  }

  async function readPage(
    id: number,
    chosen: Browsing,
    page: number,
    how?: Reading,
  ): Promise<Page<Entry>> {
    // While a query is still awaited, the page is empty and no request is made.
    if (awaitsQuery(chosen)) return { items: [], canLoadMore: false }
    const { entries, count } = await glossaries.getEntries(id, listOf(chosen), page * pageSize, how)
    // `page` counts from 0. With a page size of 25 and 60 entries, page 1 ends at 50 and more can
    // be loaded; page 2 reaches 75, which is past the end.
    return { items: entries, canLoadMore: (page + 1) * pageSize < count }
  }

  function readFurtherPage(page: number): Promise<Page<Entry>> {
    // With no list on screen there is nothing to continue.
    if (!shown.value) return Promise.reject()
    return readPage(shown.value.glossary.id, shown.value.browsing, page).catch((error) =>
      Promise.reject(wordsFor(error) || qx.$qxLang.instant('qxa.mod_glossary.errorloadingentries')),
    )
  }

  // Needs a new object for each change. Altering a field of the old one would not trigger the
  // shallow ref, and `shown` would go on accepting the old list.
  function browse(chosen: Browsing) {
    browsing.value = chosen
    return activity.reload()
  }

  return {
    activity,
    browsing,
    browse,
    sections: computed(() => toSections(paging.items.value, browsing.value.mode)),
    waiting: computed(() => shown.value?.waiting ?? []),
    canLoadMore: paging.canLoadMore,
    loadMore: paging.loadMore,
    /** For `QxLoading`. */
    retry: computed(() => activity.retry ?? (shown.value ? undefined : () => activity.reload())),
    canAdd: computed(
      () => !!activity.instance?.canaddentry && glossaries.isPluginEnabledForEditing(),
    ),
  }
}
