import { md5 } from 'js-md5'
import type { Services } from '@/kernel/services'
import {
  attachmentKey,
  isOnlineAttachment,
  uniqueFilenames,
  type Attachment,
  type OnlineAttachment,
} from '@/core/files/attachments'
import { ignoreLost } from '@/core/files/errors'
import { hasSameFiles, sortByName } from './look-alikes'

/** Only the first bytes are hashed, for speed. Larger files that differ also differ in size, as a rule. */
const hashedLength = 2 ** 20

/** Equal for a picked file and for its copy in a waiting record's folder. */
export interface FileIdentity {
  filename: string
  /** Tells files of the same name apart: size and hash of a picked file, the hashed address of one of the site. */
  digest: string
}

/** Describes files as plain data, for the `version` of `sendOnce`. */
export function identifyFiles(files: Attachment[]): Promise<FileIdentity[]> {
  const names = uniqueFilenames(files)
  const identify = async (file: Attachment, index: number) => ({
    filename: names[index],
    digest: isOnlineAttachment(file) ? md5(attachmentKey(file)) : await digestOf(file),
  })
  return Promise.all(files.map(identify))
}

/**
 * Whether a list on the site has exactly these files. Picked ones are known by their content: where name and size are
 * equal, that costs a download. Those that the user had left as they were are known by their names.
 */
export async function hasFiles(
  qx: Services,
  siteId: string,
  listed: OnlineAttachment[],
  files: FileIdentity[],
): Promise<boolean> {
  if (!hasSameFiles(listed, files)) return false
  const found = sortByName(listed)
  const pairs = sortByName(files)
    .map(({ digest }, index) => ({ digest, file: found[index] }))
    .filter(({ digest }) => digest.includes(':'))
  if (pairs.some(({ digest, file }) => file.filesize && !digest.startsWith(`${file.filesize}:`)))
    return false
  const digests = await Promise.all(pairs.map(({ file }) => digestOnSite(qx, siteId, file)))
  return pairs.every(({ digest }, index) => digest === digests[index])
}

async function digestOf(file: { file(): Promise<File> }): Promise<string> {
  const content = await file.file()
  return `${content.size}:${md5(await content.slice(0, hashedLength).arrayBuffer())}`
}

/** The digest of a file on the site; nothing if the site has lost it, or keeps it from the user. */
async function digestOnSite(qx: Services, siteId: string, file: OnlineAttachment) {
  const uri = await qx.$qxFilepool.downloadCurrent(siteId, file).catch(ignoreLost)
  return uri && digestOf(await qx.$qxFS.getFile(uri))
}
