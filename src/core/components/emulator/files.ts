/*
 * Chooses the storage for the machine and hands it to `$qxFS`. The desktop gets a folder served by
 * the host; devices and plain browsers get a sandboxed file system, differing only in how its root
 * is opened. `useArea` comes last on both paths, so a failed start leaves no area set.
 */
import type { Services } from '@/kernel/services'
import { BrowserFiles } from './browser-files'
import { DesktopFiles } from './desktop-files'
import { openPhoneFolder, openSandbox } from './sandbox'

/** Bytes that are asked of a plain browser. */
const wantedSpace = 500 * 1024 * 1024

/** Gives the application's files their place on this machine. */
export class EmulatorFile {
  constructor(private readonly qx: Services) {}

  async load(): Promise<void> {
    const { $qxApp: app } = this.qx
    if (app.isDesktop()) return this.#useFolder()
    const root = await (app.isDevice() ? openPhoneFolder() : openSandbox(wantedSpace))
    const area = new BrowserFiles(root)
    // Awaited first, so that old temporary files are dealt with before the application starts
    // using the area.
    await area.cleanUp()
    this.qx.$qxFS.useArea(area)
  }

  async #useFolder(): Promise<void> {
    const { $qxHost: host, $qxFS: files } = this.qx
    // The facts are needed both for creating the folder and for `DesktopFiles`, so nothing is
    // tried without them.
    if (!host.facts?.folder) throw new Error('Cannot calculate base path for file system.')
    try {
      await host.call('createFolder', { path: host.facts.folder })
    } catch (cause) {
      throw new Error('Error creating base path.', { cause })
    }
    files.useArea(new DesktopFiles(host, host.facts))
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxEmulatorFile: EmulatorFile
  }
}
