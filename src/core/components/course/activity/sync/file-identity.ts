import { md5 } from 'js-md5'
import {
  attachmentKey,
  filenameOfLocal,
  isOnlineAttachment,
  type Attachment,
} from '@/core/files/attachments'

/** Bytes of a file that are hashed. Longer files are in practice told apart by their size. */
const hashedLength = 2 ** 20

/** The same for a picked file and for its copy in a waiting record's folder. */
export interface FileIdentity {
  filename: string
  /** Differs for another file of the same name. */
  digest: string
}

/** Stands for a list of files in the `version` of `sendOnce`. */
export function identifyFiles(files: Attachment[]): Promise<FileIdentity[]> {
  return Promise.all(files.map(identify))
}

async function identify(file: Attachment): Promise<FileIdentity> {
  if (isOnlineAttachment(file)) return { filename: file.filename, digest: md5(attachmentKey(file)) }
  const content = await file.file()
  const hash = md5(await content.slice(0, hashedLength).arrayBuffer())
  return { filename: filenameOfLocal(file), digest: `${content.size}:${hash}` }
}
