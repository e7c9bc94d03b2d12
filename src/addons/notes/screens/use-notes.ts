import { computed, watch } from 'vue'
import { ignore } from '@/kernel/log'
import { useView } from '@/kernel/navigation/view'
import { useServices } from '@/kernel/vue'
import { useEvent } from '@/core/ui/events'
import { useScreenData } from '@/core/ui/page/screen-data'
import { qxaNotesAutomSyncedEvent } from '../constants'
import type { PublishState } from '../wire'

/** How a load synchronises first: with its failure ignored or shown, or not at all. */
type SyncMode = 'silent' | 'reported' | 'skipped'

/** A course's notes of one publish state, kept in step with the site. */
export function useNotes(courseid: number, type: PublishState) {
  const { $qxaNotes: service, $qxaNotesSync: sync, $qxSite: site, $qxUtil: util } = useServices()
  const invalidate = () => service.invalidateNotes(courseid)
  const screen = useScreenData(() => read('silent'), {
    shows: ['qxaNotes'],
    invalidate,
    update: (): void => void screen.loadWith(() => read('skipped')),
  })

  async function read(mode: SyncMode) {
    if (mode !== 'skipped') {
      const isReported = mode === 'reported'
      const report = (error: unknown) => util.showErrorModalDefault(error, 'qx.core.errorsync')
      const syncing = sync.syncNotes(courseid).catch(isReported ? report : ignore('send the notes'))
      if (isReported) await syncing
      // While the site is silent, the list opens without waiting, and loads again once the notes are sent.
      else if (!(await site.unlessSilent(syncing)))
        void syncing.then(() => screen.loadWith(() => read('skipped')))
    }
    await sync.showSyncWarnings([courseid])
    const lists = await service.getNotes(courseid)
    return service.getNotesUserData(lists[`${type}notes`] ?? [], courseid)
  }

  async function synchroniseNow() {
    await invalidate().catch(ignore('invalidate the notes'))
    await screen.loadWith(() => read('reported'))
  }

  const logView = () =>
    site.write('core_notes_view_notes', { courseid, userid: 0 }).catch(ignore('log the view'))

  watch(screen.isLoaded, logView, { once: true })
  // The user may have added a note on a profile that the list has opened.
  useView().onEntered(({ back }) => void (back && screen.load()))
  useEvent(qxaNotesAutomSyncedEvent, (synced) => {
    if (synced.siteid !== site.getId() || synced.courseid !== courseid) return
    void screen.loadWith(() => read('skipped'))
  })

  const hasOffline = computed(() => service.hasOfflineNote(screen.data.value))
  return { ...screen, hasOffline, synchroniseNow }
}
