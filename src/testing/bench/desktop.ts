import { core } from '@/core'
import { emulator } from '@/core/components/emulator'
import { bootForTest } from '../boot'

// The application without its screens, for measurements in the desktop program.
const qx = bootForTest({ modules: [...core, emulator] })

/** Signs in and answers how a file gets into the pool, anew each time. */
async function prepareDownload(siteUrl: string, token: string, fileUrl: string) {
  await qx.$qxApp.ready()
  const siteId = await qx.$qxSitesManager.newSite(siteUrl, token)
  return async () => {
    await qx.$qxFilepool.invalidateFileByUrl(siteId, fileUrl)
    await qx.$qxFilepool.downloadUrl(siteId, fileUrl)
  }
}

Object.assign(window, { prepareDownload })
