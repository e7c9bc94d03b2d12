import type { Services } from '@/kernel/services'
import { isOnlineAttachment } from '@/core/files/attachments'
import { confirmWrite, forDisplay, type WriteFailure } from '@/core/util/failures'
import { applyValues, encodeValues } from '../contents'
import type { EditValue } from '../fields/types'
import { searchEntry, toVersion } from './find-sent'
import { sendKeyOf, type EntryKey } from './offline'
import { readBack } from './own-versions'
import type { ContentItem, FieldNotification, Notifications } from '../wire'

/* Sending an entry's values: the same from the editor and from a synchronisation. */

export interface SiteEntry extends EntryKey {
  siteId: string
}

/** Why an entry's values are not accepted: by the site, or by the check before it is stored here. */
export class Objection {
  readonly fieldnotifications: FieldNotification[]
  readonly message: string

  constructor({ fieldnotifications = [], generalnotifications = [] }: Notifications) {
    const ofFields = fieldnotifications.map((each) => `${each.fieldname}: ${each.notification}`)
    this.fieldnotifications = fieldnotifications
    this.message = [...generalnotifications, ...ofFields].join(' ')
  }
}

/**
 * Adds an entry, once only, and resolves with its id on the site. If an earlier version has arrived,
 * it edits that.
 */
export async function sendAdd(
  qx: Services,
  entry: SiteEntry,
  values: EditValue[],
  groupid?: number,
) {
  const { dataid, entryid, siteId } = entry
  const version = await toVersion(values)
  const write = {
    key: sendKeyOf(entry),
    version,
    ...searchEntry(qx, { dataid, groupid, siteId }),
    prepare: () => upload(qx, values, siteId),
    async send(contents: ContentItem[]) {
      const shown = await forDisplay('show the entry at once', showValues(qx, entry, values))
      const answer = await qx.$qxaModData.addEntryOnline(dataid, contents, groupid, siteId, shown)
      return confirmEntry(answer, 'newentryid')
    },
    amend: (id: number, contents: ContentItem[]) =>
      update(qx, { ...entry, entryid: id }, version, contents),
    isWaiting: () => qx.$qxaModDataOffline.actions.has({ dataid, entryid, action: 'add' }, siteId),
  }
  const id = await qx.$qxaModDataSync.sendOnce(write, siteId)
  await moveActions(qx, entry, id)
  return id
}

export async function sendEdit(qx: Services, entry: SiteEntry, values: EditValue[]) {
  const contents = await upload(qx, values, entry.siteId)
  return update(qx, entry, await toVersion(values), contents)
}

async function update(
  qx: Services,
  entry: SiteEntry,
  version: ContentItem[],
  contents: ContentItem[],
) {
  const { entryid, siteId } = entry
  await (await qx.$qxaModDataSync.journal(siteId)).addSent(sendKeyOf(entry), version)
  const answer = await qx.$qxaModData.editEntryOnline(entryid, contents, siteId)
  await confirmEntry(answer, 'updated')
  // If this fails, the edit has to wait: the next one would start from the outdated entry in the cache.
  await readBack(qx, entry)
  return entryid
}

/** An entry's contents as the site will list them, but for its files, which have no addresses yet. */
async function showValues(qx: Services, { dataid, siteId }: SiteEntry, values: EditValue[]) {
  const fields = await qx.$qxaModData.getFields(dataid, { siteId, cache: 'any-age' })
  const texts = values.filter(({ files }) => !files)
  const contents = applyValues(qx, {}, fields, texts)
  return fields.map(({ id: fieldid }) => {
    const { content, content1 } = contents[fieldid] ?? {}
    return { fieldid, content, content1 }
  })
}

async function upload(qx: Services, values: EditValue[], siteId: string) {
  const waiting = qx.$qxaModDataSync.files(siteId)
  const site = await qx.$qxSitesManager.getSite(siteId)
  // Files of the site have to be downloaded to go back with an edit. Where that is forbidden, they are left out:
  // the site keeps what an edit does not mention.
  const isKept = ({ files }: EditValue) => !!files?.length && files.every(isOnlineAttachment)
  const sent = site.canDownloadFiles() ? values : values.filter((value) => !isKept(value))
  return encodeValues(sent, (files) => (files.length ? waiting.upload(files, 0) : 0))
}

/**
 * Like `confirmWrite`, but a refusal has the site's objections. They are about values, which the user can
 * still correct in an entry that waited, such as when a field has become required.
 */
function confirmEntry<Name extends string, T extends Notifications & { [N in Name]?: unknown }>(
  answer: T,
  name: Name,
) {
  return confirmWrite(answer, name).catch((failure: WriteFailure) => {
    if (!failure.wserror) return Promise.reject(failure)
    const error = new Objection(answer)
    const advice = error.message ? 'qxa.mod_data.entrynotaccepted' : undefined
    return Promise.reject({ error, wserror: true, advice } satisfies WriteFailure)
  })
}

/** Moves the waiting approval of an added entry to the id that the entry has on the site. */
async function moveActions(qx: Services, entry: SiteEntry, entryid: number) {
  const { $qxaModDataOffline: offline } = qx
  for (const action of await offline.getEntryActions(entry, entry.siteId)) {
    if (action.fields) continue
    await offline.actions.put({ ...action, entryid }, entry.siteId, [action])
  }
}
