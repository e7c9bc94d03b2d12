import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import {
  filenameOf,
  filenameOfLocal,
  isOnlineAttachment,
  uniqueFilenames,
  type Attachment,
  type LocalAttachment,
  type StoredAttachment,
  type StoredFiles,
} from '@/core/files/attachments'
import type { FileEntry } from '@/core/files/entries'
import { ignoreMissing } from '@/core/files/errors'
import { concatenatePaths } from '@/core/files/paths'
import { settleAll } from '@/core/util/promises'
import { freeNamesIn } from './names'

/* The attachments of an offline item: a folder for the local files, and a `StoredFiles` record. */

/**
 * Copies the local files of a list into a folder, under free names. Deletes and overwrites nothing: call
 * `pruneStoredFiles` once the record with the result has been written.
 */
export async function storeFiles(
  qx: Services,
  folder: string,
  files: readonly Attachment[],
): Promise<StoredFiles> {
  const online = files
    .filter(isOnlineAttachment)
    .map(({ filename, fileurl, url, timemodified, filesize, isexternalfile }) => ({
      filename,
      fileurl: fileurl ?? url ?? '',
      ...(timemodified && { timemodified }),
      ...(filesize && !isexternalfile && { filesize }),
    }))
  const local = files.filter((file) => !isOnlineAttachment(file))
  if (local.some(({ name }) => !name)) return Promise.reject()
  const names = local.length ? await copyInto(qx, folder, local) : []
  const filenames = uniqueFilenames(files).filter((_, index) => !isOnlineAttachment(files[index]))
  const aliases = names
    .map((name, index): [string, string] => [name, filenames[index]])
    .filter(([name, filename]) => name !== filename)
  return { online, offline: names.length, names, ...(aliases.length && { aliases }) }
}

/** Copies files into a folder, and resolves with their names there. After a failure no copy is left. */
async function copyInto(
  qx: Services,
  folder: string,
  entries: LocalAttachment[],
): Promise<string[]> {
  const { $qxFS: files } = qx
  const freeName = await freeNamesIn(qx, folder)
  const names: string[] = []
  const copies: FileEntry[] = []
  try {
    for (const entry of entries) {
      const isStored = entry.fullPath === (await files.getFullPath(`${folder}/${entry.name}`))
      const name = isStored ? entry.name : freeName(filenameOfLocal(entry))
      if (!isStored)
        copies.push(await files.copyFile(entry.toURL(), concatenatePaths(folder, name)))
      // The file is gone if another window has sent the item while this form was still open.
      else if (!(await files.getFile(entry.fullPath).catch(ignoreMissing)))
        await qx.$qxLang.translateAndReject('qx.core.errorshownworkgone')
      names.push(name)
    }
    return names
  } catch (error) {
    await settleAll(copies.map((copy) => files.removeFileByFileEntry(copy)))
    throw error
  }
}

export async function pruneStoredFiles(qx: Services, folder: string, { names }: StoredFiles) {
  if (!names) return
  const entries = await listStoredFiles(qx, folder).catch(ignore('list stored attachments'))
  const unused = entries?.filter(({ name }) => !names.includes(name)) ?? []
  await settleAll(unused.map((entry) => qx.$qxFS.removeFileByFileEntry(entry)))
}

export async function listStoredFiles(qx: Services, folder: string): Promise<StoredAttachment[]> {
  const entries = await qx.$qxFS.getDirectoryContents(folder)
  return markOfflineFiles(entries.filter((entry) => entry.isFile))
}

export async function restoreAttachments(
  qx: Services,
  folder: string,
  stored: StoredFiles,
): Promise<Attachment[]> {
  const { online, offline, names } = stored
  const found = (offline && (await listStoredFiles(qx, folder).catch(ignoreMissing))) || []
  for (const file of found) file.filename = filenameOf(stored, file.name)
  const listed = names?.flatMap((name) => found.filter((file) => file.name === name))
  return [...online, ...(listed ?? found)]
}

export function markOfflineFiles(files: FileEntry[]): StoredAttachment[] {
  for (const file of files) Object.assign(file, { offline: true, filename: file.name })
  return files as StoredAttachment[]
}
