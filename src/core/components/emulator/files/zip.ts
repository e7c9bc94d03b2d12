import type { Unzipped } from 'fflate'
import { Job } from '@/kernel/job'
import type { Services } from '@/kernel/services'
import type { UnzipProgress } from '@/core/files/entries'
import { concatenatePaths, tidyPath } from '@/core/files/paths'

/** Extracts ZIP archives. */
export class EmulatorZip {
  constructor(private readonly qx: Services) {}

  /** An entry that would leave the folder (zip slip) fails the job before anything is written. */
  unzip(archive: string, folder: string): Job<void, UnzipProgress> {
    return new Job(async (report, signal) => {
      const { $qxFS: files, $qxHost: host } = this.qx
      if (!host.isAvailable) return this.#unpack(archive, folder, report)
      const [archivePath, folderPath] = await Promise.all([
        files.getFullPath(archive),
        files.getFullPath(folder),
      ])
      const input = { archive: archivePath, folder: folderPath }
      await host.call('unzip', input, { onProgress: report, signal })
    })
  }

  async #unpack(archive: string, folder: string, report: (progress: UnzipProgress) => void) {
    const { $qxFS: files } = this.qx
    const bytes = await files.readFile(archive, files.FORMATARRAYBUFFER)
    const entries = Object.entries(await readArchive(new Uint8Array(bytes))).map(
      ([name, content]) => ({ path: checkedPath(name), isFolder: /[/\\]$/.test(name), content }),
    )
    let loaded = 0
    const write = async ({ path, isFolder, content }: (typeof entries)[number]) => {
      const target = concatenatePaths(folder, path)
      await (isFolder ? files.createDir(target) : files.writeFile(target, content))
      report({ loaded: ++loaded, total: entries.length })
    }
    await Promise.all(entries.map(write))
  }
}

async function readArchive(bytes: Uint8Array): Promise<Unzipped> {
  const { unzip } = await import('fflate')
  return new Promise((resolve, reject) => {
    unzip(bytes, (error, entries) => (error ? reject(error) : resolve(entries)))
  })
}

function checkedPath(name: string): string {
  if (/^[/\\]/.test(name)) throw new Error('The archive reaches out of its folder.')
  return tidyPath(name.replaceAll('\\', '/'))
}

declare module '@/kernel/services' {
  interface Services {
    $qxEmulatorZip: EmulatorZip
  }
}
