import type { Services } from '@/kernel/services'
import { failWrite } from '@/core/util/failures'
import { encodeValues } from '../contents'
import type { EditValue } from '../fields/types'
import { findSentEntry, fromVersion, toVersion } from './find-sent'
import type { EntryKey } from './offline'
import type { ContentItem, FieldNotification, Notifications } from '../wire'

/* Sending an entry's values: the same from the editor and from a synchronisation. */

export interface SiteEntry extends EntryKey {
  siteId: string
}

/** The site, or the check before an entry waits, has found fault with its values. */
export class Objection {
  readonly fieldnotifications: FieldNotification[]
  readonly message: string

  constructor({ fieldnotifications = [], generalnotifications = [] }: Notifications) {
    const ofFields = fieldnotifications.map((each) => `${each.fieldname}: ${each.notification}`)
    this.fieldnotifications = fieldnotifications
    this.message = [...generalnotifications, ...ofFields].join(' ')
  }
}

/** Names an entry for `sendOnce`. */
export const sendKeyOf = ({ dataid, entryid }: EntryKey) => `${dataid}#${entryid}`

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
  async function send() {
    const contents = await upload(qx, values, siteId)
    const answer = await qx.$qxaModData.addEntryOnline(dataid, contents, groupid, siteId)
    return answer.newentryid || refuse(answer)
  }
  const write = {
    key: sendKeyOf(entry),
    version: await toVersion(values),
    send,
    findSent: (since: number, version: ContentItem[]) =>
      findSentEntry(qx, { dataid, groupid, values: fromVersion(version), since, siteId }),
    amend: (id: number) => sendEdit(qx, { ...entry, entryid: id }, values),
    isWaiting: () => qx.$qxaModDataOffline.actions.has({ dataid, entryid, action: 'add' }, siteId),
  }
  const id = await qx.$qxaModDataSync.sendOnce(write, siteId)
  await carryOverActions(qx, entry, id)
  return id
}

export async function sendEdit(qx: Services, entry: SiteEntry, values: EditValue[]) {
  const { entryid, siteId } = entry
  const contents = await upload(qx, values, siteId)
  const answer = await qx.$qxaModData.editEntryOnline(entryid, contents, siteId)
  if (!answer.updated) return refuse(answer)
  await carryOverActions(qx, entry, entryid)
  return entryid
}

function upload(qx: Services, values: EditValue[], siteId: string) {
  const waiting = qx.$qxaModDataSync.files(siteId)
  return encodeValues(values, (files) => (files.length ? waiting.upload(files, 0) : 0))
}

function refuse(answer: Notifications): Promise<never> {
  return failWrite({ error: new Objection(answer), wserror: true })
}

/** An approval that still waits now concerns the entry as the site has just taken it. */
async function carryOverActions(qx: Services, entry: SiteEntry, entryid: number) {
  const { $qxaModDataOffline: offline } = qx
  for (const action of await offline.getEntryActions(entry, entry.siteId)) {
    if (action.fields) continue
    const moved = { ...action, entryid, followsOwnChange: true as const }
    await offline.actions.put(moved, entry.siteId, [action])
  }
}
