import { reactive, ref, shallowRef, watch } from 'vue'
import { ignore } from '@/kernel/log'
import { useServices } from '@/kernel/vue'
import { useDraft } from '@/core/components/course/activity/use-draft'
import { useEditing } from '@/core/components/course/activity/use-editing'
import { useScreenData } from '@/core/ui/page/screen-data'
import { deviceTime } from '@/core/util/times'
import { qxaModGlossaryAddEntryEvent, type EditParams } from '../constants'
import type { WaitingEntry } from '../sync/offline'
import { toOptions, toSettings } from '../options'

/** The form for a new entry, or for one that waits. */
export function useEntryForm({ courseid, cmid, glossaryid, glossary, entry: edited }: EditParams) {
  const qx = useServices()
  const { $qxaModGlossarySync: sync, $qxUtil: util } = qx
  const userid = qx.$qxSite.getUserId() ?? 0
  const autolinking = !!glossary?.usedynalink
  const draft = useDraft({ concept: '', text: '' })
  const editing = useEditing(draft)
  const settings = reactive(toSettings())
  const wasSynced = ref(false)
  /** Identifies the entry. Fixed at the first attempt to save, so that a second one cannot add it twice. */
  let timecreated = edited?.timecreated
  let storedCategories = ''
  const waiting = shallowRef<WaitingEntry>()

  const { data: categories, isLoaded, retry } = useScreenData(read)

  watch(wasSynced, () => {
    util.showModal('qx.core.notice', 'qx.core.contenteditingsynced')
    void editing.leave()
  })

  async function read() {
    if (edited) {
      await editing.hold(sync, { instance: glossaryid, userid }, { onSent: restore })
      await restore()
    }
    const reading = qx.$qxaModGlossary.getAllCategories(glossaryid)
    const all = await qx.$qxSite.inTime(reading).catch(ignore('read the categories'))
    const chosen = storedCategories.split(',')
    return all?.map(({ id, name }) => {
      return { id, name: qx.$qxText.plain(name), selected: chosen.includes(String(id)) }
    })
  }

  async function restore() {
    const entry = await qx.$qxaModGlossaryOffline.find({ glossaryid, userid, timecreated })
    waiting.value = entry
    wasSynced.value = !entry
    if (!entry) return
    const files = await qx.$qxaModGlossaryOffline.restoreFiles(entry)
    draft.reset({ concept: entry.concept, text: entry.definition, files })
    Object.assign(settings, toSettings(entry.options))
    storedCategories = entry.options?.categories ?? ''
  }

  /** The chosen categories. If the list could not be read, a waiting entry keeps those that it has. */
  function chosenCategories(): string {
    const ids = categories.value?.filter(({ selected }) => selected).map(({ id }) => id)
    return ids?.join(',') ?? storedCategories
  }

  async function save() {
    const { text, files } = draft.values
    // The site trims it too, so a stray space would get a duplicate past the offline check.
    const concept = draft.values.concept.trim()
    if (!concept || !text.trim()) {
      return void util.showErrorModal('qxa.mod_glossary.fillfields', true)
    }
    timecreated ??= deviceTime()
    const written = { glossaryid, concept, definition: await draft.html('text') }
    const entry: WaitingEntry = {
      ...written,
      courseid,
      userid,
      timecreated,
      definitionformat: 'html',
      options: toOptions(settings, chosenCategories(), autolinking),
    }
    let id: number | false = false
    const send = async () => {
      const checkDuplicates = !glossary?.allowduplicatedentries
      id = await sync.addEntry(entry, [...files], {
        checkDuplicates,
        shown: waiting.value ?? 'nothing',
      })
      const saved = { ...written, text, ...(id && { id }) }
      qx.$qxEvents.trigger(qxaModGlossaryAddEntryEvent, { glossaryid, cmid, entry: saved })
    }
    if (!(await editing.save(send, 'qxa.mod_glossary.cannoteditentry'))) return
    await editing.leave()
    // A sent entry may be out of sight in the list, whereas a waiting one comes first.
    if (id) editing.tellSaved()
  }

  /** Deletes the waiting entry that is being edited. */
  async function discard() {
    const entry = waiting.value
    if (!entry) return
    const remove = () =>
      sync.discard({ instance: glossaryid, userid }, qx.$qxaModGlossaryOffline, entry)
    if (await editing.discard(remove)) await editing.leave()
  }

  return {
    values: draft.values,
    settings,
    categories,
    autolinking,
    isLoaded,
    retry,
    waiting,
    save,
    discard,
  }
}
