import { ignore, logFailure } from '@/kernel/log'
import { useServices } from '@/kernel/vue'
import { isOnlineAddress } from '@/core/files/addresses'
import { promiseFails, promiseWorks } from '@/core/util/promises'
import { addressOf, timeOf, useFileStatus, type SiteFileProps } from './file-status'

/** The actions of a site file's row: download and open. `onFailure` is called when one of them fails. */
export function useSiteFile(props: SiteFileProps, onFailure = () => {}) {
  const qx = useServices()
  const { $qxApp: app, $qxFilepool: pool, $qxFS: files, $qxSite: site, $qxUtil: util } = qx
  const { $qxSitesManager: sites } = qx
  const { siteId, status, read, showDownloading } = useFileStatus(props)

  /** The leading arguments of the file pool's methods: site, URL, owner and modification time. */
  const identity = () => {
    const { file, component, componentId } = props
    return [siteId, addressOf(file), component, componentId, timeOf(props)] as const
  }

  async function download() {
    if (status.isDownloading) return
    if (!app.isOnline()) return util.showErrorModal('qx.core.networkerrormsg', true)
    const size = { size: props.file.filesize ?? 0, total: true }
    if (size.size && (await promiseFails(util.confirmDownloadSize(size)))) return
    // Invalidates the file, since the queue would skip one that is already downloaded.
    await pool
      .invalidateFileByUrl(siteId, addressOf(props.file))
      .catch(ignore('invalidate the file'))
    showDownloading()
    await sites
      .forCurrentUser(pool.addToQueueByUrl(...identity(), undefined, 0, props.file))
      .catch(showFailure)
    // Reads the status again, since no event is raised for a file that the queue has refused.
    await read()
  }

  async function open() {
    if (!props.file.filename) return
    try {
      if (props.file.toURL) await util.openFile(props.file.toURL())
      else if (app.isOnline()) await openAddress(await sites.forCurrentUser(chooseAddress()))
      else await openCopy()
    } catch (error) {
      showFailure(error)
    }
  }

  function showFailure(error: unknown) {
    util.showErrorModalDefault(error, 'qx.core.errordownloading')
    if (app.isOnline()) onFailure()
  }

  async function openCopy(): Promise<void> {
    const copy = await findCopy().catch(ignore('find a local copy'))
    return copy ? util.openFile(copy) : qx.$qxLang.translateAndReject('qx.core.networkerrormsg')
  }

  /** The URL to open; empty while a download that it needs is already running. */
  async function chooseAddress(): Promise<string> {
    const online = site.fixPluginfileURL(addressOf(props.file)) ?? ''
    if (!files.isAvailable()) return online
    if (status.isDownloaded && !(status.offersDownload && site.isAnswering())) {
      return pool.getUrlByUrl(...identity(), false, false, props.file)
    }
    const wasDownloading = status.isDownloading
    showDownloading()
    try {
      const needsDownload = pool.shouldDownloadBeforeOpen(online, props.file.filesize ?? -1)
      if (await promiseWorks(needsDownload)) return wasDownloading ? '' : await fetchFile()
      if (!app.isNetworkAccessLimited()) void startDownload()
      return online
    } finally {
      await read()
    }
  }

  async function openAddress(address: string): Promise<void> {
    if (!address) return
    if (!isOnlineAddress(address)) return util.openFile(address)
    try {
      await util.openOnlineFile(address)
    } catch (error) {
      if (!files.isAvailable()) throw error
      logFailure('Could not open an online file', error)
      if (status.isDownloading) {
        return qx.$qxLang.translateAndReject('qx.core.erroropenfiledownloading')
      }
      await util.openFile(status.isDownloaded ? await findCopy() : await fetchFile())
    }
  }

  /** Downloads the file and returns its local URL; falls back to an outdated copy. */
  async function fetchFile(): Promise<string> {
    if (!site.canDownloadFiles()) {
      return qx.$qxLang.translateAndReject('qx.core.cannotdownloadfiles')
    }
    return startDownload().catch((error) =>
      findCopy().catch(ignore('find an older copy', () => Promise.reject(error))),
    )
  }

  function startDownload() {
    const [siteId, url, ...owner] = identity()
    return pool.downloadUrl(siteId, url, false, ...owner, undefined, props.file)
  }

  const findCopy = () => pool.getInternalUrlByUrl(siteId, addressOf(props.file))

  return { status, download, open }
}
