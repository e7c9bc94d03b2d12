import type { Services } from '@/kernel/services'
import { identifyFiles } from '@/core/components/course/activity/sync/file-identity'
import { isSameText } from '@/core/components/course/activity/sync/send-once'
import { isRefusal } from '@/core/util/failures'
import { qxaModDataPerPage } from '../constants'
import { applyValues, decodeValue, encodeValues } from '../contents'
import type { EditValue } from '../fields/types'
import type { EntryKey } from './offline'
import type { ContentItem, EntryRecord } from '../wire'

/** An entry that may have reached the site although its answer never came. */
interface Search {
  dataid: number
  groupid?: number
  values: EditValue[]
  /** Seconds. */
  since: number
  siteId: string
}

/** The values as the `version` of `sendOnce`. */
export function toVersion(values: EditValue[]): Promise<ContentItem[]> {
  return encodeValues(
    values,
    async (files) => files.length && { files: await identifyFiles(files) },
  )
}

/** Of the files only the names come back, which is all that a search compares. */
export function fromVersion(version: ContentItem[]): EditValue[] {
  return version.map((item) => {
    const { fieldid, subfield } = item
    const value = decodeValue(item)
    const hasFiles = typeof value === 'object' && !!value && 'files' in value
    return { fieldid, subfield, ...(hasFiles ? (value as Pick<EditValue, 'files'>) : { value }) }
  })
}

/** Whether the site no longer has an entry. A refusal alone could have other reasons. */
export async function isGone(qx: Services, { dataid, entryid }: EntryKey, siteId: string) {
  const { $qxaModData: databases } = qx
  const how = { siteId, cache: 'never' } as const
  const unlessRefused = (failure: unknown) =>
    isRefusal(failure) ? undefined : Promise.reject(failure)
  if (await databases.getEntry(dataid, entryid, how).catch(unlessRefused)) return false
  const listed = await databases.fetchAllEntries(dataid, 0, how).catch(unlessRefused)
  return !!listed && listed.every(({ id }) => id !== entryid)
}

/** The id of the entry on the site, if it is there. */
export async function findSentEntry(qx: Services, search: Search): Promise<number | undefined> {
  const { dataid, groupid, values, since, siteId } = search
  const userid = (await qx.$qxSitesManager.getSite(siteId)).getUserId()
  const hasNoOthers = ({ contents }: EntryRecord) =>
    contents.every(({ fieldid, content }) => !content || values.some((v) => v.fieldid === fieldid))
  for (let page = 0; ; page++) {
    const how = { siteId, cache: 'never' } as const
    const { entries } = await qx.$qxaModData.getEntries(dataid, { groupid, page }, how)
    const recent = entries.filter(({ timecreated }) => timecreated >= since)
    for (const entry of recent.filter((each) => each.userid === userid && hasNoOthers(each))) {
      if (await hasValues(qx, entry, values, siteId)) return entry.id
    }
    if (recent.length < qxaModDataPerPage) return undefined
  }
}

/** Whether an entry on the site says what these values say. */
export async function hasValues(
  qx: Services,
  entry: EntryRecord,
  values: EditValue[],
  siteId: string,
): Promise<boolean> {
  await qx.$qxaModDataFieldsDelegate.updateHandlers()
  const fields = await qx.$qxaModData.getFields(entry.dataid, { siteId })
  const expected = applyValues(qx, {}, fields, values)
  return values.every(({ fieldid }) => {
    const found = entry.contents.find((content) => content.fieldid === fieldid)
    const wanted = expected[fieldid]
    if (!wanted || !isSameValue(wanted.content, found?.content)) return false
    return wanted.content1 === undefined || isSameValue(wanted.content1, found?.content1)
  })
}

/** The site also completes addresses and rewrites numbers. */
function isSameValue(a?: string | null, b?: string | null): boolean {
  const [first, second] = [a, b].map((text) => (text ?? '').replace(/^https?:\/\//, ''))
  return isSameText(first, second) || (!!first && !!second && Number(first) === Number(second))
}
