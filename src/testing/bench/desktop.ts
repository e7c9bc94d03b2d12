import { core } from '@/core'
import { emulator } from '@/core/components/emulator'
import { fileUploader } from '@/core/components/fileuploader'
import type { FileEntry } from '@/core/files/entries'
import { waitForHost } from '@/core/host-ready'
import { bootForTest } from '../boot'

await waitForHost()

// The application without its screens, for measurements in the desktop program.
const qx = bootForTest({ modules: [...core, emulator, fileUploader] })

/** Signs in and returns a function that downloads the file into the pool again at each call. */
async function prepareDownload(siteUrl: string, token: string, fileUrl: string) {
  await qx.$qxApp.ready()
  const siteId = await qx.$qxSitesManager.newSite(siteUrl, token)
  return async () => {
    await qx.$qxFilepool.invalidateFileByUrl(siteId, fileUrl)
    await qx.$qxFilepool.downloadUrl(siteId, fileUrl)
  }
}

/** Signs in, adds a file input, and returns the two steps that send its file to `sinkUrl`. */
async function prepareUpload(siteUrl: string, token: string, sinkUrl: string) {
  await qx.$qxApp.ready()
  const site = await qx.$qxSitesManager.getSite(await qx.$qxSitesManager.newSite(siteUrl, token))
  site.setURL(sinkUrl)
  const input = document.body.appendChild(document.createElement('input'))
  input.type = 'file'
  let copy: FileEntry
  return {
    async pick() {
      const [file] = input.files ?? []
      copy = (await qx.$qxFileUploaderHelper.copyAndUploadFile(file, false)) as FileEntry
    },
    upload: async () => qx.$qxFileUploader.uploadGenericFile(copy.toURL(), copy.name),
  }
}

Object.assign(window, { prepareDownload, prepareUpload })
