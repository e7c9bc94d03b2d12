import type { Services } from '@/kernel/services'
import { getExtension, getFileExtension, getMimeType } from '@/core/files/mime'

/** The size, in bytes, from which the user is asked before an upload. */
export const qxFileUploaderWifiFileSizeWarning = 10485760
/** The size from which the user is asked on a cellular connection. */
export const qxFileUploaderFileSizeWarning = 1048576

export const noSizeLimit = -1
export const mustBeOnline = 'qx.fileuploader.errormustbeonlinetoupload'

/** Asks before a large upload, and resolves when it may go ahead. A negative size is unknown. */
export async function confirmUploadFile(
  qx: Services,
  size: number,
  alwaysConfirm = false,
  allowOffline = false,
  wifiThreshold = qxFileUploaderWifiFileSizeWarning,
  limitedThreshold = qxFileUploaderFileSizeWarning,
): Promise<void> {
  const { $qxApp: app, $qxLang: language, $qxText: texts, $qxUtil: util } = qx
  if (size === 0) return
  if (!allowOffline && !app.isOnline()) return language.translateAndReject(mustBeOnline)
  const ask = (key: string) =>
    util.showConfirm(language.instant(key, { size: texts.bytesToSize(size, 2) }))
  const isLarge =
    size >= wifiThreshold || (size >= limitedThreshold && app.isNetworkAccessLimited())
  if (size < 0) return ask('qx.fileuploader.confirmuploadunknownsize')
  if (isLarge) return ask('qx.fileuploader.confirmuploadfile')
  if (alwaysConfirm) return ask('qx.core.areyousure')
}

/**
 * The message for a type that is not accepted, else false. `accepted` has MIME types and extensions, such as
 * ".sb3". An unknown type is accepted. Systems name types differently, such as "audio/x-m4a" for "audio/mp4", so
 * the file's extension counts too.
 */
export function isInvalidMimetype(
  { $qxLang: language }: Services,
  accepted: string[] | undefined,
  path = '',
  mimetype?: string,
): string | false {
  const name = path.toLowerCase()
  if (accepted?.some((type) => type.startsWith('.') && name.endsWith(type))) return false
  const ownExtension = getFileExtension(path)
  const types = [mimetype, getMimeType(ownExtension)].flatMap((type) => type || [])
  if (!accepted || !types.length || types.some((type) => accepted.includes(type))) return false
  const extension = ownExtension ?? getExtension(mimetype)
  const $a = extension ?? language.instant('qx.core.unknown')
  return language.instant('qx.fileuploader.invalidfiletype', { $a })
}

/** Shows the size-limit error and rejects with nothing. */
export function errorMaxBytes(qx: Services, maxSize: number, fileName: string): Promise<never> {
  const $a = { file: fileName, size: qx.$qxText.bytesToSize(maxSize, 2) }
  qx.$qxUtil.showErrorModal(qx.$qxLang.instant('qx.fileuploader.maxbytesfile', { $a }))
  return Promise.reject()
}

/** Tells the user and rejects when a file is larger than `max` bytes. */
export async function checkSize(qx: Services, file: { name: string; size: number }, max: number) {
  if (max !== noSizeLimit && file.size > max) await errorMaxBytes(qx, max, file.name)
}
