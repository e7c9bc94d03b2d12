import { ExpectedError } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { BrowserFiles } from './browser-files'
import { DesktopFiles } from './desktop-files'
import { openPhoneFolder, openSandbox } from './sandbox'

/** The storage quota to request in a plain browser, in bytes. */
const requestedQuota = 500 * 1024 * 1024

/**
 * Chooses the file system backend: the desktop's folder, the browser's sandbox or a phone's folder.
 */
export class EmulatorFile {
  constructor(private readonly qx: Services) {}

  async load(): Promise<void> {
    const { $qxApp: app } = this.qx
    if (app.isDesktop()) return this.#useFolder()
    const root = await (app.isDevice() ? openPhoneFolder() : openSandbox(requestedQuota))
    const area = new BrowserFiles(root)
    await area.cleanUp()
    this.qx.$qxFS.useArea(area)
  }

  async #useFolder(): Promise<void> {
    const { $qxHost: host, $qxFS: files } = this.qx
    if (!host.facts?.folder) throw new Error('Cannot calculate base path for file system.')
    try {
      await host.call('createFolder', { path: host.facts.folder })
    } catch (cause) {
      throw new ExpectedError('Error creating base path.', { cause })
    }
    files.useArea(new DesktopFiles(host, host.facts))
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxEmulatorFile: EmulatorFile
  }
}
