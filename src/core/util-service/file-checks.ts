import type { Services } from '@/kernel/services'
import { qxCoreDownloadThreshold, qxCoreWifiDownloadThreshold } from '@/core/constants'
import type { DownloadSize, ListedFile } from '@/core/util/sizes'

/**
 * Asks before a large download, or one of unknown size. Resolves when no confirmation is needed or
 * the user confirms; rejects with undefined on cancel.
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

/** An error message naming the first duplicate file name, or false when there is none. */
export function hasRepeatedFilenames(qx: Services, files: ListedFile[]): string | false {
  const seen = new Set<string | undefined>()
  for (const file of files) {
    const name = file.filename ?? file.name
    if (seen.has(name)) return qx.$qxLang.instant('qx.core.filenameexist', { $a: name })
    seen.add(name)
  }
  return false
}
