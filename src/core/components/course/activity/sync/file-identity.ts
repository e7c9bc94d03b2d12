import { md5 } from 'js-md5'
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import {
  attachmentKey,
  isOnlineAttachment,
  uniqueFilenames,
  type Attachment,
  type OnlineAttachment,
} from '@/core/files/attachments'
import { ignoreLost, ignoreMissing } from '@/core/files/errors'
import { hasSameFiles, sortByName } from './look-alikes'

/** Only the first bytes are hashed. Of a larger file, name and size are enough: comparing it would take a download. */
const hashedLength = 2 ** 20

/** Equal for a picked file and for its copy in a waiting record's folder. */
export interface FileIdentity {
  filename: string
  /** Tells files of the same name apart: size and hash of a picked file, the hashed address of one of the site. */
  digest: string
  /** The size of a file of the site, if that has told it. */
  filesize?: number
}

/** Describes files as plain data, for the `version` of `sendOnce`. */
export function identifyFiles(files: Attachment[]): Promise<FileIdentity[]> {
  const names = uniqueFilenames(files)
  const identify = async (file: Attachment, index: number): Promise<FileIdentity> => {
    const filename = names[index]
    if (!isOnlineAttachment(file)) return { filename, digest: await digestOf(file) }
    const { filesize, isexternalfile } = file
    const digest = md5(attachmentKey(file))
    return { filename, digest, ...(filesize && !isexternalfile && { filesize }) }
  }
  return Promise.all(files.map(identify))
}

/** Whether the user had left a file of the site as it was. */
const isKept = ({ digest }: FileIdentity) => !digest.includes(':')

const sizeOf = (file: FileIdentity) => (isKept(file) ? file.filesize : parseInt(file.digest, 10))

/**
 * Whether a list on the site has exactly these files. They are known by name and size, and small ones that were
 * picked also by their content, unless the site keeps that from the user.
 */
export async function hasFiles(
  qx: Services,
  siteId: string,
  listed: OnlineAttachment[],
  files: FileIdentity[],
): Promise<boolean> {
  if (!hasSameFiles(listed, files)) return false
  const pairs = pair(listed, files)
  const hasOtherSize = ({ file, saved }: Pair) =>
    !!file.filesize && (sizeOf(saved) ?? file.filesize) !== file.filesize
  if (pairs.some(hasOtherSize)) return false
  const site = await qx.$qxSitesManager.getSite(siteId)
  const isCompared = ({ file, saved }: Pair) =>
    !isKept(saved) && site.canDownloadFiles() && !(file.filesize && file.filesize > hashedLength)
  const isSame = async ({ file, saved }: Pair) => {
    const uri = await qx.$qxFilepool.downloadCurrent(siteId, file).catch(ignoreLost)
    return !uri || (await digestOf(await qx.$qxFS.getFile(uri))) === saved.digest
  }
  if ((await Promise.all(pairs.filter(isCompared).map(isSame))).includes(false)) return false
  // The comparison has downloaded the current version of the others.
  const uncompared = pairs.filter((each) => !isCompared(each))
  await settle(qx, siteId, uncompared)
  return true
}

/** Brings the device's copies up to date once the user has saved these files. */
export async function settleCopies(
  qx: Services,
  siteId: string,
  listed: OnlineAttachment[],
  files: FileIdentity[] = [],
): Promise<void> {
  if (hasSameFiles(listed, files)) await settle(qx, siteId, pair(listed, files))
}

/** The copy of a replaced file goes: without a connection it would open in the new one's place. */
async function settle(
  { $qxFilepool: pool, $qxFS: files }: Services,
  siteId: string,
  pairs: Pair[],
): Promise<void> {
  const settleOne = async ({ file, saved }: Pair) => {
    const url = attachmentKey(file)
    const copy = await pool.getInternalUrlByUrl(siteId, url).catch(ignoreMissing)
    if (!copy) return
    const isCurrent = isKept(saved) || (await digestOf(await files.getFile(copy))) === saved.digest
    await (isCurrent ? pool.confirmCopy(siteId, file) : pool.removeFileByUrl(siteId, url))
  }
  await Promise.all(pairs.map(settleOne)).catch(ignore('settle the copies of files'))
}

interface Pair {
  file: OnlineAttachment
  saved: FileIdentity
}

/** Joins two lists with the same names. */
function pair(listed: OnlineAttachment[], files: FileIdentity[]): Pair[] {
  const found = sortByName(listed)
  return sortByName(files).map((saved, index) => ({ saved, file: found[index] }))
}

async function digestOf(file: { file(): Promise<File> }): Promise<string> {
  const content = await file.file()
  return `${content.size}:${md5(await content.slice(0, hashedLength).arrayBuffer())}`
}
