import { md5 } from 'js-md5'
import type { Services } from '@/kernel/services'
import {
  hasFiles,
  identifyFiles,
  type FileIdentity,
} from '@/core/components/course/activity/sync/file-identity'
import {
  isSameTitle,
  isSince,
  markOf,
  type Mark,
} from '@/core/components/course/activity/sync/look-alikes'
import { wordsOf } from '@/core/text/markup'
import { lookUp } from '@/core/util/failures'
import { qxaModDataPerPage } from '../constants'
import { applyValues, encodeValues } from '../contents'
import type { EditValue } from '../fields/types'
import { decodeValue, type EntryKey } from './offline'
import type { ContentItem, ContentRecord, EntryRecord } from '../wire'

/** Where an entry was added. */
interface Place {
  dataid: number
  groupid?: number
  siteId: string
}

/** The values as plain data: as the journal has them. */
export function toVersion(values: EditValue[]): Promise<ContentItem[]> {
  return encodeValues(
    values,
    async (files) => files.length && { files: await identifyFiles(files) },
  )
}

/** The inverse of `toVersion`, but in place of files there are their identities. */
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
  if (await lookUp(databases.getEntry(dataid, entryid, how))) return false
  const listed = await lookUp(databases.fetchAllEntries(dataid, 0, how))
  return !!listed && listed.every(({ id }) => id !== entryid)
}

/** How `sendOnce` finds an added entry on the site. */
export function searchEntry(qx: Services, { dataid, groupid, siteId }: Place) {
  async function readPage(page: number) {
    const how = { siteId, cache: 'never' } as const
    // The newest come first.
    const { entries } = await qx.$qxaModData.getEntries(dataid, { groupid, page }, how)
    return entries.map((entry) => ({ entry, id: entry.id, created: entry.timecreated }))
  }
  return {
    readMark: async () => markOf(await readPage(0)),
    async findSent(version: ContentItem[], mark?: Mark): Promise<number[]> {
      const sent: number[] = []
      if (!mark) return sent
      const userid = (await qx.$qxSitesManager.getSite(siteId)).getUserId()
      // Leaves out the values of fields that a teacher has deleted since: no entry on the site has them.
      const how = { siteId, cache: 'fallback' } as const
      const fields = await qx.$qxaModData.getFields(dataid, how)
      const values = fromVersion(version).filter(({ fieldid }) =>
        fields.some(({ id }) => id === fieldid),
      )
      for (let page = 0; ; page++) {
        const found = await readPage(page)
        for (const item of found.filter((each) => isSince(mark, each))) {
          const { entry } = item
          const isOwn = entry.userid === userid && hasNoOtherValues(entry, values)
          if (isOwn && (await hasValues(qx, entry, values, siteId))) sent.push(entry.id)
        }
        const isPast = found.some(({ created }) => created < mark.time)
        if (isPast || found.length < qxaModDataPerPage) return sent
      }
    },
  }
}

function hasNoOtherValues({ contents }: EntryRecord, values: EditValue[]): boolean {
  return contents.every(
    ({ fieldid, content }) => !content || values.some((value) => value.fieldid === fieldid),
  )
}

const describe = ({ fieldid, content, content1, files = [] }: Partial<ContentRecord>) => [
  fieldid,
  content || '',
  content1 || '',
  ...files.map(({ filename, filesize, timemodified }) => [filename, filesize, timemodified]),
]

const hash = (description: unknown) => md5(JSON.stringify(description))

/**
 * Identifies what an entry says in each field, to tell later whether it has been edited. Its `timemodified`
 * would not do: an approval may change that too.
 */
export function digestOf({ contents }: EntryRecord): string {
  return JSON.stringify(
    Object.fromEntries(contents.map((content) => [content.fieldid, hash(describe(content))])),
  )
}

/** Whether an entry still has this digest. Fields that the teacher has added or deleted since are no edit. */
export function hasDigest({ contents }: EntryRecord, digest: string): boolean {
  if (!digest.startsWith('{')) {
    // The format of earlier versions, in which all fields have one hash.
    return hash(contents.toSorted((a, b) => a.fieldid - b.fieldid).map(describe)) === digest
  }
  const hashes: Record<string, string | undefined> = JSON.parse(digest)
  return contents.every((content) => {
    const { fieldid } = content
    return hash(describe(content)) === (hashes[fieldid] ?? hash(describe({ fieldid })))
  })
}

/** Whether an entry on the site has these values. Of texts with markup only what `textOf` returns is compared. */
export async function hasValues(
  qx: Services,
  entry: EntryRecord,
  values: EditValue[],
  siteId: string,
  textOf = wordsOf,
): Promise<boolean> {
  await qx.$qxaModDataFieldsDelegate.updateHandlers()
  const fields = await qx.$qxaModData.getFields(entry.dataid, { siteId })
  const expected = applyValues(qx, {}, fields, values)
  const isSameHtml = (a?: string | null, b?: string | null) => textOf(a ?? '') === textOf(b ?? '')
  const isOnSite = async ({ fieldid }: EditValue) => {
    const found = entry.contents.find((content) => content.fieldid === fieldid)
    const wanted = expected[fieldid]
    if (!wanted) return false
    // Leaves out the thumbnail that the site keeps beside a picture.
    const listed = found?.files?.filter(({ filename }) => filename !== `thumb_${found.content}`)
    const isHtml = fields.some(({ id, type }) => id === fieldid && type === 'textarea')
    const isSame = wanted.files
      ? await hasFiles(qx, siteId, listed ?? [], wanted.files as FileIdentity[])
      : (isHtml ? isSameHtml : isSameValue)(wanted.content, found?.content)
    return (
      isSame && (wanted.content1 === undefined || isSameValue(wanted.content1, found?.content1))
    )
  }
  return !(await Promise.all(values.map(isOnSite))).includes(false)
}

/** Compares a typed value with the site's, which completes addresses and rewrites numbers. */
function isSameValue(typed?: string | null, onSite?: string | null): boolean {
  const [first, second] = [typed, onSite].map((text) => (text ?? '').replace(/^https?:\/\//, ''))
  return isSameTitle(second, first) || (!!first && !!second && Number(first) === Number(second))
}
