import { computed, ref, shallowRef } from 'vue'
import { Latest } from '@/kernel/latest'
import { logFailure } from '@/kernel/log'
import { useView } from '@/kernel/navigation/view'
import { useServices } from '@/kernel/vue'
import { useContent } from '@/core/components/course/activity/content/use-content'
import { useModuleDownload } from '@/core/components/course/activity/download'
import type { ActivityParams } from '@/core/components/course/activity/use-activity'
import { findNeighbours } from '@/core/ui/navigation/toc'
import { wordsFor } from '@/core/util/failures'
import { getContentsMap, getTocList, type Chapter } from '../chapters'

/** A book and the chapter on screen. Of several quick choices the last one counts. */
export function useBook() {
  const qx = useServices()
  const { $qxaModBook: books } = qx
  const { module, courseid: courseId } = useView<ActivityParams>().params
  const download = useModuleDownload(qx, module, courseId)
  const chapters = shallowRef<Chapter[]>([])
  const shown = ref<{ id: string; content: string }>()
  const current = computed(() => chapters.value.find(({ id }) => id === shown.value?.id))
  const neighbours = computed(() => findNeighbours(chapters.value, current.value))
  const isTurning = ref(false)
  const latest = new Latest()
  let wantedId: string | undefined
  let viewedId: string | undefined
  let shownRefreshes = 0

  const activity = useContent(books, {
    read: (_record, refreshes) => download.forReading(() => readBook(refreshes)),
    failure: 'qx.course.errorgetmodule',
    logsView: false,
  })

  function readBook(refreshes: number): Promise<void> {
    chapters.value = getTocList(module.contents)
    const isUpdate = refreshes === shownRefreshes && !isTurning.value
    shownRefreshes = refreshes
    // After a failed turn, `wantedId` is not what the user reads. Only a refresh tries that chapter again.
    const soughtId = (isUpdate && shown.value?.id) || wantedId
    const chapter = chapters.value.find(({ id }) => id === soughtId) ?? chapters.value.at(0)
    return showChapter(chapter?.id ?? '', isUpdate)
  }

  async function showChapter(id: string, isUpdate = false): Promise<void> {
    const isLatest = latest.begin()
    wantedId ??= id
    try {
      const content = await books.getChapterContent(getContentsMap(module.contents), id, module.id)
      if (!isLatest()) return
      shown.value = { id, content }
      // The site logs each view: a refresh by the user counts as one, a reload in the background does not.
      if (isUpdate && id === viewedId) return
      viewedId = id
      activity.reportView(() => logView(id), !neighbours.value.next)
    } catch (error) {
      if (!isLatest()) return
      logFailure('Could not show a chapter', error)
      throw wordsFor(error) || qx.$qxLang.instant('qxa.mod_book.errorchapter')
    } finally {
      if (isLatest()) isTurning.value = false
    }
  }

  async function logView(id: string): Promise<void> {
    try {
      await books.logView(module.instance, id)
    } catch (failure) {
      // Lost, such as without a connection: the next update reports it again.
      if (viewedId === id) viewedId = undefined
      throw failure
    }
  }

  async function choose({ id }: Chapter): Promise<void> {
    wantedId = id
    // The chapter that the book opened with has failed, so the screen has not loaded yet.
    if (activity.retry) return void (await activity.reload())
    isTurning.value = true
    await showChapter(id).catch((error) => qx.$qxUtil.showErrorModal(error))
  }

  return { activity, chapters, current, neighbours, shown, isTurning, choose }
}
