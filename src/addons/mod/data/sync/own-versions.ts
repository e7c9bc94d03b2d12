import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { wordsAndPicturesOf } from '@/core/components/course/activity/sync/look-alikes'
import type { ContentItem, EntryRecord } from '../wire'
import { digestOf, fromVersion, hasDigest, hasValues } from './find-sent'
import { sendKeyOf } from './offline'
import type { SiteEntry } from './send'

/** What was sent or, once that has been read back, the `digestOf` the entry. */
export type OwnVersion = ContentItem[] | string

export async function listOwnVersions(qx: Services, { dataid, entryid, siteId }: SiteEntry) {
  const journal = await qx.$qxaModDataSync.journal(siteId)
  return journal.listSent<OwnVersion>(sendKeyOf({ dataid, entryid }))
}

/** Whether this device has written what the entry says now: at any time, or as one of the `known` versions. */
export async function isOwnVersion(
  qx: Services,
  entry: EntryRecord,
  siteId: string,
  known?: OwnVersion[],
) {
  return !!(await findOwnVersion(qx, entry, siteId, known))
}

/**
 * Reads an entry after a write. A later edit without a connection starts from what the device knows, and
 * a change that somebody else then makes to the markup alone can be told from what the site made of ours.
 */
export async function readBack(qx: Services, { dataid, entryid, siteId }: SiteEntry) {
  const read = async () => {
    const entry = await qx.$qxaModData.getEntry(dataid, entryid, { siteId, cache: 'never' })
    const version = await findOwnVersion(qx, entry, siteId)
    const journal = await qx.$qxaModDataSync.journal(siteId)
    if (version) await journal.replaceSent(sendKeyOf({ dataid, entryid }), version, digestOf(entry))
  }
  await read().catch(ignore('read the entry back'))
}

async function findOwnVersion(
  qx: Services,
  entry: EntryRecord,
  siteId: string,
  known?: OwnVersion[],
) {
  const { dataid, id: entryid } = entry
  for (const version of known ?? (await listOwnVersions(qx, { dataid, entryid, siteId }))) {
    const isSame =
      typeof version === 'string'
        ? hasDigest(entry, version)
        : await hasValues(qx, entry, fromVersion(version), siteId, wordsAndPicturesOf)
    if (isSame) return version
  }
  return undefined
}
