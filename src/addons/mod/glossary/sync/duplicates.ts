import type { Services } from '@/kernel/services'
import { isSameText } from '@/core/components/course/activity/sync/send-once'
import { standardLists } from '../lists'
import type { WaitingEntry } from './offline'
import type { Entry } from '../wire'

/** An entry that may have reached the site although its answer never came. */
export interface Attempt {
  entry: WaitingEntry
  fileCount: number
  /** Seconds. */
  since: number
}

/** The id of the entry on the site, if it is there. */
export async function findSentEntry(qx: Services, attempt: Attempt, siteId?: string) {
  const { glossaryid } = attempt.entry
  const how = { siteId, cache: 'never' } as const
  const latestFirst = qx.$qxaModGlossary.eachEntry(glossaryid, standardLists.recently_updated, how)
  for await (const found of latestFirst) {
    if (found.timemodified < attempt.since) break
    if (isResultOf(attempt, found)) return found.id
  }
  return undefined
}

/**
 * Whether another entry has exactly this concept, on the device or as far as the site's are known.
 * What an `attempt` to send this very entry has left on the site does not count.
 */
export async function isConceptUsed(
  qx: Services,
  { glossaryid, concept, timecreated }: WaitingEntry,
  attempt?: Attempt,
  siteId?: string,
): Promise<boolean> {
  const waiting = await qx.$qxaModGlossaryOffline.list({ glossaryid, concept }, siteId)
  if (waiting.some((other) => other.timecreated !== timecreated)) return true
  const how = { siteId, cache: 'any-age' } as const
  const onSite = qx.$qxaModGlossary.eachEntry(glossaryid, standardLists.letter_all, how)
  for await (const found of onSite) {
    if (found.concept === concept && !(attempt && isResultOf(attempt, found))) return true
  }
  return false
}

function isResultOf({ entry, fileCount, since }: Attempt, found: Entry): boolean {
  return (
    found.userid === entry.userid &&
    found.timemodified >= since &&
    isSameText(found.concept, entry.concept) &&
    isSameText(found.definition, entry.definition) &&
    (found.attachments?.length ?? 0) === fileCount
  )
}
