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
  const measuring = size
    .catch(ignore('measure the upload', () => -1))
    .finally(() => loading.dismiss())
  try {
    const bytes = await qx.$qxSitesManager.forCurrentUser(measuring)
    await qx.$qxFileUploaderHelper.confirmUploadFile(bytes, true, allowOffline)
    return true
  } catch (failure) {
    // There is no failure to show if the user has declined: the question then rejects without a reason.
    if (failure) util.showErrorModalDefault(failure, 'qx.core.error')
    return false
  }
}
