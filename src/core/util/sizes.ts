import type { Services } from '@/kernel/services'
import { qxCoreDownloadThreshold, qxCoreWifiDownloadThreshold } from '@/core/constants'

/** What a download weighs. */
export interface DownloadSize {
  /** Bytes; below 0 when nobody knows. */
  size: number
  /** False when the size of some file is missing in the sum. */
  total: boolean
}

interface ListedFile {
  filesize?: number
  filename?: string
  name?: string
}

export function sumFileSizes(files: ListedFile[]): DownloadSize {
  return {
    size: files.reduce((sum, { filesize }) => sum + (filesize ?? 0), 0),
    total: files.every(({ filesize }) => filesize !== undefined && filesize !== null),
  }
}

/**
 * Asks before a large download, or one of unknown size. Resolves when there is nothing to ask or
 * the user agrees, rejects with nothing when not.
 */
export async function confirmDownloadSize(
  qx: Services,
  size: DownloadSize | number,
  message?: string,
  unknownSizeMessage?: string,
  threshold = qxCoreWifiDownloadThreshold,
  limitedThreshold = qxCoreDownloadThreshold,
): Promise<void> {
  const download = typeof size === 'number' ? { size, total: false } : size
  const isLarge =
    download.size >= threshold ||
    (download.size >= limitedThreshold && qx.$qxApp.isNetworkAccessLimited())
  const question = chooseQuestion(download, isLarge, message, unknownSizeMessage)
  if (!question) return
  const readableSize = qx.$qxText.bytesToSize(download.size, 2)
  await qx.$qxUtil.showConfirm(qx.$qxLang.instant(question, { size: readableSize }))
}

function chooseQuestion(
  { size, total }: DownloadSize,
  isLarge: boolean,
  message = 'qx.course.confirmdownload',
  unknownSizeMessage = 'qx.course.confirmdownloadunknownsize',
): string | undefined {
  if (size < 0 || (size === 0 && !total)) return unknownSizeMessage
  if (!total) return 'qx.course.confirmpartialdownloadsize'
  return isLarge ? message : undefined
}

/** A message that names the first file name which the list holds twice, or false. */
export function hasRepeatedFilenames(qx: Services, files: ListedFile[]): string | false {
  const seen = new Set<string | undefined>()
  for (const file of files) {
    const name = file.filename ?? file.name
    if (seen.has(name)) return qx.$qxLang.instant('qx.core.filenameexist', { $a: name })
    seen.add(name)
  }
  return false
}
