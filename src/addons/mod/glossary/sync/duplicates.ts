import type { Services } from '@/kernel/services'
import { hasFiles, type FileIdentity } from '@/core/components/course/activity/sync/file-identity'
import {
  isSameText,
  isSameTitle,
  isSince,
  markOf,
  type Mark,
} from '@/core/components/course/activity/sync/look-alikes'
import { standardLists } from '../lists'
import type { WaitingEntry } from './offline'
import type { Entry } from '../wire'

/** All of an entry that can be edited while it waits. */
export interface EntryVersion extends Pick<WaitingEntry, 'concept' | 'definition' | 'options'> {
  files: FileIdentity[]
}

/** How `sendOnce` finds an entry on the site. */
export function searchEntry(qx: Services, { glossaryid, userid }: WaitingEntry, siteId: string) {
  const how = { siteId, cache: 'never', filter: false } as const
  const list = standardLists.newest_first
  const toItem = ({ id, timemodified, timecreated = timemodified }: Entry) => ({
    id,
    created: timecreated,
  })
  return {
    async readMark() {
      const { entries } = await qx.$qxaModGlossary.getEntries(glossaryid, list, 0, how)
      return markOf(entries.map(toItem))
    },
    async findSent(version: EntryVersion, mark?: Mark): Promise<number[]> {
      const sent: number[] = []
      if (!mark) return sent
      for await (const found of qx.$qxaModGlossary.eachEntry(glossaryid, list, how)) {
        const item = toItem(found)
        if (item.created < mark.time) break
        const isSent =
          isSince(mark, item) && (await isSameEntry(qx, found, userid, version, siteId))
        if (isSent) sent.push(found.id)
      }
      return sent
    },
  }
}

/**
 * Whether another entry has exactly this concept, among those that wait and those of the site that the device
 * knows. With `mayBeSent`, the user's entries on the site do not count, since one of them may be this entry.
 */
export async function isConceptUsed(
  qx: Services,
  { glossaryid, userid, concept, timecreated }: WaitingEntry,
  mayBeSent: boolean,
  siteId?: string,
): Promise<boolean> {
  const waiting = await qx.$qxaModGlossaryOffline.list({ glossaryid, concept }, siteId)
  if (waiting.some((other) => other.timecreated !== timecreated)) return true
  const how = { siteId, cache: 'any-age' } as const
  const onSite = qx.$qxaModGlossary.eachEntry(glossaryid, standardLists.letter_all, how)
  for await (const found of onSite) {
    if (found.concept === concept && !(mayBeSent && found.userid === userid)) return true
  }
  return false
}

async function isSameEntry(
  qx: Services,
  found: Entry,
  userid: number,
  version: EntryVersion,
  siteId: string,
): Promise<boolean> {
  return (
    found.userid === userid &&
    isSameTitle(found.concept, version.concept) &&
    isSameText(found.definition, version.definition) &&
    (await hasFiles(qx, siteId, found.attachments ?? [], version.files))
  )
}
