import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'

/** Asks before an upload, whose size counts as unknown when it cannot be had. Resolves to whether to go on. */
export async function confirmUpload(
  qx: Services,
  size: Promise<number>,
  allowOffline: boolean,
): Promise<boolean> {
  const { $qxUtil: util } = qx
  const loading = util.showModalLoading()
  const bytes = await size.catch(ignore('measure the upload', () => -1))
  loading.dismiss()
  try {
    await qx.$qxFileUploaderHelper.confirmUploadFile(bytes, true, allowOffline)
    return true
  } catch (failure) {
    // Declining rejects with nothing.
    if (failure) util.showErrorModalDefault(failure, 'qx.core.error')
    return false
  }
}
