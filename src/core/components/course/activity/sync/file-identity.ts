import { md5 } from 'js-md5'
import {
  attachmentKey,
  isOnlineAttachment,
  uniqueFilenames,
  type Attachment,
} from '@/core/files/attachments'

/** Only the first bytes are hashed, for speed. Larger files that differ also differ in size, as a rule. */
const hashedLength = 2 ** 20

/** Equal for a picked file and for its copy in a waiting record's folder. */
export interface FileIdentity {
  filename: string
  /** Tells files of the same name apart. */
  digest: string
}

/** Describes files as plain data, for the `version` of `sendOnce`. */
export function identifyFiles(files: Attachment[]): Promise<FileIdentity[]> {
  const names = uniqueFilenames(files)
  const identify = async (file: Attachment, index: number) => ({
    filename: names[index],
    digest: await digestOf(file),
  })
  return Promise.all(files.map(identify))
}

async function digestOf(file: Attachment): Promise<string> {
  if (isOnlineAttachment(file)) return md5(attachmentKey(file))
  const content = await file.file()
  return `${content.size}:${md5(await content.slice(0, hashedLength).arrayBuffer())}`
}
