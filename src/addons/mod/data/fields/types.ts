import type { Attachment } from '@/core/files/attachments'
import type { ContentItem, DatabaseRecord, Field } from '../wire'

/** What an entry has in one field. */
export interface Content {
  content?: string | null
  /** The longitude of a place, the alternative text of a picture. */
  content1?: string | null
  files?: Attachment[]
  /** Whether the content comes from an add or edit that waits on the device. */
  isWaiting?: boolean
}

export type Contents = Record<number, Content | undefined>

/**
 * A form's controls by name: a text, whether each checkbox is checked by its value, or under "f_<id>_file" a
 * field's list of files.
 */
export type Inputs = Record<
  string,
  string | Record<string, boolean> | { files: Attachment[] } | undefined
>

/** One value to send. The id of a draft area takes the place of `files`. */
export interface EditValue {
  fieldid: number
  /** Absent or empty for the field's main value. */
  subfield?: string
  value?: unknown
  files?: Attachment[]
}

export interface SearchParameter {
  name: string
  value: unknown
}

/** What a field's component is given. Its controls are native, and named "f_<id>" or "f_<id>_…". */
export interface FieldProps {
  field: Field
  mode: 'list' | 'show' | 'edit' | 'search'
  value?: Content
  /** Absent in a search. */
  database?: DatabaseRecord
  /** In the editor: what is wrong with the value. The component's container shows it. */
  error?: string
  /** In the editor: the field's files, changed in place. */
  files?: Attachment[]
  /** In a search: what its controls held last time. */
  inputs?: Inputs
  /** In the list: opens the entry. */
  viewAction?: () => unknown
}

type Awaitable<T> = T | Promise<T>

/** All that depends on a field's type. `original` is missing in a new entry. */
export interface FieldHandler {
  /** The name of the field's component; by default "qxa-mod-data-field-" and the type. */
  getDirectiveName?(field: Field): string
  getFieldSearchData?(field: Field, inputs: Inputs): SearchParameter[] | false
  getFieldEditData?(
    field: Field,
    inputs: Inputs,
    original?: Content,
  ): Awaitable<EditValue[] | false>
  /** The field's files, for a type that has any. With empty `inputs`, those that the editor starts with. */
  getFieldEditFiles?(field: Field, inputs: Inputs, original?: Content): Attachment[]
  hasFieldDataChanged?(field: Field, inputs: Inputs, original?: Content): Awaitable<boolean>
  /** Why these values may not wait on the device, as a language key or a text. */
  getFieldsNotifications?(field: Field, items?: ContentItem[]): string | false
  /** The content once the site has the waiting values, which come by subfield ("" for the main one). */
  overrideData?(original: Content, values: Record<string, unknown>, files: Attachment[]): Content
}
