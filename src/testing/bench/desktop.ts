import { core } from '@/core'
import { emulator } from '@/core/components/emulator'
import { fileUploader } from '@/core/components/fileuploader'
import type { FileEntry } from '@/core/files/entries'
import { waitForHost } from '@/core/host-ready'
import { bootForTest } from '../boot'

await waitForHost()

// The application without its screens, for measurements in the desktop program.
const qx = bootForTest({ modules: [...core, emulator, fileUploader] })

/** Signs in; each download fetches the file into the pool again. */
async function prepareDownload(siteUrl: string, token: string, fileUrl: string) {
  await qx.$qxApp.ready()
  const siteId = await qx.$qxSitesManager.newSite(siteUrl, token)
  let localUrl = ''
  return {
    async download() {
      await qx.$qxFilepool.invalidateFileByUrl(siteId, fileUrl)
      localUrl = await qx.$qxFilepool.downloadUrl(siteId, fileUrl)
    },
    async digest() {
      const content = await (await fetch(localUrl)).arrayBuffer()
      const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', content))
      return Array.from(digest, (byte) => byte.toString(16).padStart(2, '0')).join('')
    },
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
