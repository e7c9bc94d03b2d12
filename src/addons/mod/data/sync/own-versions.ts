import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { wordsAndPicturesOf } from '@/core/components/course/activity/sync/look-alikes'
import { lookUp } from '@/core/util/failures'
import type { ContentItem, EntryRecord } from '../wire'
import { digestOf, fromVersion, hasDigest, hasValues } from './find-sent'
import { sendKeyOf } from './offline'
import type { SiteEntry } from './send'

/** What was sent or, once that has been read back, the digest of the entry. */
export type OwnVersion = ContentItem[] | string

/**
 * Reads an entry after a write, and notes how the site shows it. Later edits start from that, also offline,
 * and what the site has made of the markup is not taken for somebody else's change. Rejects if the site cannot
 * be reached.
 */
export async function readBack(qx: Services, { dataid, entryid, siteId }: SiteEntry) {
  const how = { siteId, cache: 'never' } as const
  const entry = await lookUp(qx.$qxaModData.getEntry(dataid, entryid, how))
  const note = async (shown: EntryRecord) => {
    const journal = await qx.$qxaModDataSync.journal(siteId)
    const isOwn = await findOwnVersion(qx, shown, siteId)
    if (isOwn) await journal.settleSent(sendKeyOf({ dataid, entryid }), digestOf(shown))
  }
  if (entry) await note(entry).catch(ignore('note how the site shows the entry'))
}

/** The version that the entry shows now, if it was this device that wrote it. */
export async function findOwnVersion(qx: Services, entry: EntryRecord, siteId: string) {
  const { dataid, id: entryid } = entry
  const journal = await qx.$qxaModDataSync.journal(siteId)
  for (const version of await journal.listSent<OwnVersion>(sendKeyOf({ dataid, entryid }))) {
    const isSame =
      typeof version === 'string'
        ? hasDigest(entry, version)
        : await hasValues(qx, entry, fromVersion(version), siteId, wordsAndPicturesOf)
    if (isSame) return version
  }
  return undefined
}
