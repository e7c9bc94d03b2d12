import { nextTick, reactive, ref, type Ref } from 'vue'
import { ignore } from '@/kernel/log'
import { useServices } from '@/kernel/vue'
import { useEditing } from '@/core/components/course/activity/use-editing'
import { qxCoreDontShowError } from '@/core/constants'
import { useKeptText } from '@/core/ui/editor/kept-text'
import { useEvent } from '@/core/ui/events'
import { useScreenData } from '@/core/ui/page/screen-data'
import { deviceTime } from '@/core/util/times'
import {
  qxaModDataEventAutomSynced,
  qxaModDataEventEntryChanged,
  type DataParams,
} from '../constants'
import { applyValues } from '../contents'
import { readEntry } from '../entries'
import type { Contents, EditValue, Inputs } from '../fields/types'
import { getEditDataFromForm, hasEditDataChanged, readInputs } from '../form'
import { readFields, readGroups } from './read'
import { renderEditForm, type FormStore } from '../templates/render'
import { Objection } from '../sync/send'
import { addEntry, discardValues, editEntry, type Target } from '../sync/writes'
import type { Field } from '../wire'

/** The state of the screen that adds an entry or edits one. */
export function useEditor(params: DataParams, form: Readonly<Ref<HTMLFormElement | null>>) {
  const qx = useServices()
  const { $qxaModData: databases, $qxLang: language, $qxUtil: util } = qx
  const { module, courseid } = params
  const siteId = qx.$qxSite.getId() ?? ''
  const group = ref(params.group ?? 0)
  const store = reactive<FormStore>({ contents: {}, files: {}, errors: {} })
  const pickedFiles = () => Object.values(store.files).flat()
  const editing = useEditing({ hasChanged, files: pickedFiles })
  const screen = useScreenData(read, { failure: 'qx.course.errorgetmodule' })
  let entryId = params.entryid
  /** The same for every attempt to save, so that an entry whose answer was lost is found again. */
  let newEntryId: number | undefined
  /** The entry without what the user has typed, which a form that was built anew has in `store`. */
  let original: Contents = {}
  /** What the fields held when a phone discarded the tab, as it may while a picture is taken. */
  let typed: { inputs: Inputs; changed: number[]; seen?: string } | undefined
  const held = () => {
    const { fields = [], seen } = screen.data.value ?? {}
    const current = readInputs(form.value)
    const isChanged = (field: Field) => hasEditDataChanged(qx, current, [field], original) === true
    const changed = fields.filter(isChanged).map(({ id }) => id)
    return changed.length ? JSON.stringify({ inputs: current, changed, seen }) : ''
  }
  useKeptText('entry', held, (text) => (typed = JSON.parse(text)))

  // A synchronisation that was already running may send the entry before the form has read it. The entry
  // then has a new id.
  useEvent(qxaModDataEventAutomSynced, ({ siteid, entryid, offlineentryid }) => {
    if (siteid === siteId && offlineentryid && offlineentryid === entryId) entryId = entryid
  })

  // If somebody deletes the entry while it is edited, saving the form adds a new one.
  useEvent(qxaModDataEventEntryChanged, (changed) => {
    if (changed.deleted && changed.siteId === siteId && changed.entryId === entryId) {
      entryId = undefined
    }
  })

  async function read() {
    const database = await databases.getDatabase(courseid, module.id)
    if (entryId) await editing.hold(qx.$qxaModDataSync, { instance: database.id })
    const access = await databases.getDatabaseAccessInformation(database.id)
    const groups = entryId ? await readGroups(qx, database, access, group.value) : undefined
    const fields = await readFields(qx, database.id)
    const edited = entryId
      ? await readEntry(qx, database, fields, entryId, { isEditing: true })
      : undefined
    group.value = groups?.groupid ?? group.value
    qx.$qxFileUploaderHelper.clearTmpFiles(pickedFiles())
    original = edited?.entry.contents ?? {}
    Object.assign(store, { contents: original, files: {}, errors: {} })
    let isOutdated = false
    if (typed) {
      const { inputs, changed, seen } = typed
      // Rich text editors keep their texts themselves, and files have to be picked again.
      const plain = fields.filter(
        ({ id, type }) => changed.includes(id) && !/^(textarea|file|picture)$/.test(type),
      )
      const values = await getEditDataFromForm(qx, inputs, plain, original)
      store.contents = applyValues(qx, original, plain, values)
      isOutdated = !!plain.length && seen !== edited?.entry.seen
    }
    typed = undefined
    const rendered = renderEditForm(qx, database, fields, store)
    const seen = edited?.entry.seen
    const waiting = edited?.waiting
    return { database, groupInfo: groups?.groupInfo, fields, rendered, seen, waiting, isOutdated }
  }

  function inputs() {
    return readInputs(form.value, store.files)
  }

  function hasChanged(): boolean | Promise<boolean> {
    const fields = screen.data.value?.fields ?? []
    return hasEditDataChanged(qx, inputs(), fields, original)
  }

  async function save() {
    // The browser reads a malformed number or date as empty, so it would be dropped without a word.
    if (!form.value?.reportValidity()) return
    // Saves a waiting entry even without a change. It may wait because a file is gone from the device: the
    // form lacks that file, so after a save the entry is sent without it.
    if (!screen.data.value?.waiting && !(await hasChanged())) {
      return entryId ? editing.leave() : util.showErrorModal('qxa.mod_data.emptyaddform', true)
    }
    let id = 0
    if (await editing.save(async () => (id = await send()), 'qxa.mod_data.errorsaving')) {
      await editing.leave()
      // The list may show a new entry out of sight, so the user is told that it was saved.
      if (!entryId) editing.tellSaved(id > 0)
      return
    }
    await nextTick()
    const firstMessage = form.value?.querySelector('.qx-data-error')
    firstMessage?.scrollIntoView({ block: 'center' })
    const faulty = '.qx-input-has-errors :is(input:not([type=hidden]), select, textarea, button)'
    form.value?.querySelector<HTMLElement>(faulty)?.focus({ preventScroll: true })
  }

  async function send() {
    const opened = screen.data.value
    if (!opened) return Promise.reject()
    const { database, fields, seen, waiting } = opened
    store.errors = {}
    const values = await getEditDataFromForm(qx, inputs(), fields, store.contents)
    if (!values.length) return language.translateAndReject('qxa.mod_data.emptyaddform')
    const entryid = entryId || (newEntryId ??= -deviceTime())
    const base: Partial<Target> = entryId
      ? { seen, shown: waiting ?? 'nothing' }
      : { shown: 'nothing' }
    const target: Target = { dataid: database.id, entryid, courseid, siteId, ...base }
    const saving = entryId
      ? editEntry(qx, target, { fields, values })
      : addEntry(qx, target, { fields, values }, group.value)
    return saving.catch((failure) => {
      opened.seen = target.seen
      return markFields(failure, values)
    })
  }

  /** Deletes the waiting values that are being edited. */
  async function discard() {
    const waiting = screen.data.value?.waiting
    if (!waiting) return
    if (await editing.discard(() => discardValues(qx, waiting, siteId))) await editing.leave()
  }

  /** Marks the fields to which the site objects. Passes the failure on, for a dialog if no field shows it. */
  async function markFields(failure: unknown, values: EditValue[]): Promise<never> {
    if (!(failure instanceof Objection)) throw failure
    const { fieldnotifications, message } = failure
    const isKnown = (name: string) => screen.data.value?.fields.some((each) => each.name === name)
    if (!fieldnotifications.every(({ fieldname }) => isKnown(fieldname))) {
      await showNewFields(values).catch(ignore('show the new fields'))
    }
    for (const { fieldname, notification } of fieldnotifications) {
      const field = screen.data.value?.fields.find(({ name }) => name === fieldname)
      if (field) store.errors[field.id] = notification
    }
    await nextTick()
    throw form.value?.querySelector('.qx-data-error') ? qxCoreDontShowError : message
  }

  /** Shows the fields that a teacher has added or renamed since, with all that was typed. */
  async function showNewFields(values: EditValue[]) {
    const database = await databases.getDatabase(courseid, module.id)
    const fields = await readFields(qx, database.id)
    if (!screen.data.value) return
    store.contents = applyValues(qx, store.contents, fields, values)
    const rendered = renderEditForm(qx, database, fields, store)
    screen.data.value = { ...screen.data.value, database, fields, rendered }
  }

  /** Builds the form anew. */
  async function chooseGroup(): Promise<boolean> {
    return (await editing.mayDrop()) && screen.reload()
  }

  return { ...screen, group, chooseGroup, save, discard }
}
