import type { Services } from '@/kernel/services'
import type { Attachment } from '@/core/files/attachments'
import type { Contents, EditValue } from './fields/types'
import { decodeValue, getEntryFieldFolder, isStoredFiles, type WaitingAction } from './sync/offline'
import type { ContentItem, Field, FieldNotification } from './wire'

/* An entry's values in their three forms: as the fields give them, encoded, and as shown. */

/** `placeFiles` gives what stands for a list of files: a draft area's id, or a `StoredFiles`. */
export function encodeValues(
  values: EditValue[],
  placeFiles: (files: Attachment[], fieldId: number) => unknown,
): Promise<ContentItem[]> {
  return Promise.all(
    values.map(async ({ fieldid, subfield = '', value = '', files }) => {
      const plain = files ? await placeFiles(files, fieldid) : value
      return { fieldid, subfield, value: plain ? JSON.stringify(plain) : (plain as '' | 0 | false) }
    }),
  )
}

/**
 * The values of a waiting add or edit, with its files. Rejects when their folder cannot be read or, with
 * `toSend`, when one of them is gone.
 */
export function restoreValues(
  qx: Services,
  action: WaitingAction,
  siteId?: string,
  { toSend = false } = {},
) {
  const waiting = qx.$qxaModDataSync.files(siteId)
  async function restore(item: ContentItem): Promise<EditValue> {
    const { fieldid, subfield } = item
    const value = decodeValue(item)
    if (!isStoredFiles(value)) return { fieldid, subfield, value }
    const folder = getEntryFieldFolder(action, fieldid)
    const files = await (toSend
      ? waiting.restoreAll(folder, value)
      : waiting.restore(folder, value))
    return { fieldid, subfield, files }
  }
  return Promise.all((action.fields || []).map(restore))
}

/** The contents as they will be once the site has these values. */
export function applyValues(
  qx: Services,
  contents: Contents,
  fields: Field[],
  values: EditValue[],
): Contents {
  const changed = { ...contents }
  for (const field of fields) {
    const own = values.filter(({ fieldid }) => fieldid === field.id)
    const handler = qx.$qxaModDataFieldsDelegate.getPluginHandler(field.type)
    if (!own.length || !handler?.overrideData) continue
    const bySubfield = Object.fromEntries(own.map(({ subfield = '', value }) => [subfield, value]))
    const files = own.flatMap((value) => value.files ?? [])
    const content = handler.overrideData({ ...contents[field.id] }, bySubfield, files)
    changed[field.id] = { ...content, isWaiting: true }
  }
  return changed
}

/** What the site would object to, as far as the fields can tell. */
export async function checkFields(
  qx: Services,
  fields: Field[],
  values: EditValue[],
): Promise<FieldNotification[]> {
  const items = await encodeValues(values, (files) => files.length)
  return fields.flatMap((field) => {
    const own = items.filter(({ fieldid }) => fieldid === field.id)
    const handler = qx.$qxaModDataFieldsDelegate.getPluginHandler(field.type)
    const message = handler?.getFieldsNotifications?.(field, own.length ? own : undefined)
    return message ? [{ fieldname: field.name, notification: qx.$qxLang.instant(message) }] : []
  })
}
