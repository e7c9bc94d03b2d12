/*
 * Builds the text of the entry list, the single entry, the edit form and the search form from a
 * database's templates. Each renderer pairs tags with functions that supply their replacements,
 * and `replaceTags` puts these into the template. Functions that need a component register it in a
 * `TextParts` and return its mark for the text. Except for the search form, the result passes
 * through `render`, which puts the database's style sheet in front.
 */
import { reactive, toRef, type Component } from 'vue'
import type { Services } from '@/kernel/services'
import type { Attachment } from '@/core/files/attachments'
import { escapeHTML } from '@/core/text/markup'
import { TextParts } from '@/core/ui/format-text/parts'
import type { Entry } from '../entries'
import type { Contents, Inputs } from '../fields/types'
import { getActions, replaceTags, toStyleElement, type Tag } from './templates'
import DataAction from '../ui/DataAction.vue'
import DataField from '../ui/DataField.vue'
import type { AccessInformation, DatabaseRecord, Field } from '../wire'

/*
 * Turns the teacher's templates into a text for `QxFormatText`. Tags become the marks of components;
 * nothing else in a template is interpreted.
 */

export interface Rendered {
  /**
   * Holds the marks of the components registered in `parts`, so the two have to be passed on
   * together.
   */
  text: string
  parts: TextParts
}

/** What the entries of one screen have in common. */
export interface EntryView {
  courseId: number
  database: DatabaseRecord
  access: AccessInformation
  fields: Field[]
  gotoEntry(entryId: number): unknown
  gotoEditor(entryId: number): unknown
}

/** What an edit form keeps outside of its native controls, by field id. */
export interface FormStore {
  contents: Contents
  /**
   * Filled when a field is first rendered, and kept when the form is rendered again with the same
   * store.
   */
  files: Record<number, Attachment[]>
  errors: Record<number, string>
}

/** Header, entries and footer become one text: the header often opens a table that the footer closes. */
export function renderList(qx: Services, view: EntryView, entries: Entry[]): Rendered {
  const { listtemplateheader, listtemplate, listtemplatefooter } = view.database
  return render(view.database, (parts) => {
    // All rows register their components in the same `parts`, since they end up in one text.
    // Without entries, only the header and footer remain.
    const rows = entries.map((entry) =>
      replaceTags(listtemplate, entryTags(qx, parts, view, entry, 'list')),
    )
    // `join` writes a null template as empty text, where `+` would write "null".
    return [listtemplateheader, ...rows, listtemplatefooter].join('')
  })
}

export function renderEntry(qx: Services, view: EntryView, entry: Entry): Rendered {
  return render(view.database, (parts) =>
    replaceTags(view.database.singletemplate, entryTags(qx, parts, view, entry, 'show')),
  )
}

export function renderEditForm(
  qx: Services,
  database: DatabaseRecord,
  fields: Field[],
  store: FormStore,
): Rendered {
  function place(parts: TextParts, field: Field) {
    const value = store.contents[field.id]
    const handler = qx.$qxaModDataFieldsDelegate.getPluginHandler(field.type)
    if (handler?.getFieldEditFiles) {
      // Only an unset list is filled, so rendering again does not undo the user's choice of files.
      // The copy keeps later additions and removals out of the handler's own array.
      store.files[field.id] ??= [...handler.getFieldEditFiles(field, {}, value)]
    }
    // The getter looks the error up at each access, where a plain value would stay as it was at
    // rendering. `reactive` unwraps the ref, so the component gets `error` as a string or
    // undefined.
    const error = toRef(() => store.errors[field.id])
    const files = store.files[field.id]
    // Input in a field removes that field's error and leaves the others.
    const onInput = () => delete store.errors[field.id]
    const props = reactive({ mode: 'edit', field, value, database, files, error, onInput })
    return parts.component(DataField, props)
  }
  return render(database, (parts) => {
    // For a field "title" with id 2, `[[title]]` becomes the input component and `[[title#id]]`
    // the plain text `field_2`.
    const tags = fields.flatMap((field): Tag[] => [
      [`[[${field.name}]]`, () => place(parts, field)],
      [`[[${field.name}#id]]`, () => `field_${field.id}`],
    ])
    return replaceTags(database.addtemplate, tags)
  })
}

/** Renders the search form. `inputs` is what it held when it was last closed. */
export function renderSearchForm(
  qx: Services,
  database: DatabaseRecord,
  fields: Field[],
  inputs: Inputs,
): Rendered {
  function authorInput(name: string, key: string) {
    // Label and value go into double-quoted attributes, which a raw quote in a typed name would
    // end early.
    const [label, value] = [qx.$qxLang.instant(key), inputs[name]].map(escapeHTML)
    const attributes = `name="${name}" value="${value}" placeholder="${label}" aria-label="${label}"`
    return `<span class="qx-field"><input type="text" ${attributes}></span>`
  }
  const parts = new TextParts()
  const text = replaceTags(database.asearchtemplate, [
    ...fields.map((field): Tag => [
      `[[${field.name}]]`,
      () => parts.component(DataField, { mode: 'search', field, inputs }),
    ]),
    ['##firstname##', () => authorInput('fn', 'qxa.mod_data.authorfirstname')],
    ['##lastname##', () => authorInput('ln', 'qxa.mod_data.authorlastname')],
  ])
  return { text, parts }
}

function render({ csstemplate }: DatabaseRecord, fill: (parts: TextParts) => string): Rendered {
  // Each call has its own `parts`, and `fill` must register in this one, because it is returned
  // with the text.
  const parts = new TextParts()
  return { text: toStyleElement(csstemplate) + fill(parts), parts }
}

function entryTags(
  qx: Services,
  parts: TextParts,
  view: EntryView,
  entry: Entry,
  mode: 'list' | 'show',
): Tag[] {
  const { database, access, fields } = view
  const viewAction = () => view.gotoEntry(entry.id)
  // Numbers the components of one entry: entry 7 gets the keys "7 0", "7 1" and so on, which stay
  // distinct even if the same field is placed twice.
  let count = 0
  /** The key keeps a component with its entry when a list or screen loads others in place. */
  const place = (component: Component, props: object) =>
    parts.component(component, { key: `${entry.id} ${count++}`, ...props })
  function placeField(field: Field) {
    const value = entry.contents[field.id]
    return place(DataField, { mode, field, value, database, viewAction })
  }
  // Two actions give plain text, an address and a translated status; the others become a
  // `DataAction` component.
  function placeAction(action: string) {
    if (action === 'moreurl') {
      return `${qx.$qxSite.getURL()}/mod/data/view.php?d=${database.id}&rid=${entry.id}`
    }
    if (action === 'approvalstatus') {
      const status = entry.approved ? 'qxa.mod_data.approved' : 'qxa.mod_data.notapproved'
      return escapeHTML(qx.$qxLang.instant(status))
    }
    return place(DataAction, { action, mode, entry, view })
  }
  const actions = Object.entries(getActions(database, access, entry))
  // An action that is off still has its tag, which becomes empty text. Left out of this list,
  // `##approve##` would show up literally, as unknown tags are kept.
  return [
    ...fields.map((field): Tag => [`[[${field.name}]]`, () => placeField(field)]),
    ...actions.map(([name, isOn]): Tag => [`##${name}##`, () => (isOn ? placeAction(name) : '')]),
  ]
}
