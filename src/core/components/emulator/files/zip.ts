/*
 * Unpacks an archive into a folder, in the desktop host if there is one, else in the page. The
 * page's way reads the archive twice: first only to add up the sizes, then to unpack it into
 * memory. Every name is checked before the first write, so a bad archive leaves no files behind.
 */
import type { UnzipFileFilter, Unzipped } from 'fflate'
import { Job } from '@/kernel/job'
import { ExpectedError } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { UnzipProgress } from '@/core/files/entries'
import { concatenatePaths, tidyPath } from '@/core/files/paths'
import { decodeZipName } from '@/core/util/zip-names'

/** Extracts ZIP archives. */
export class EmulatorZip {
  constructor(private readonly qx: Services) {}

  /** An entry that would leave the folder (zip slip) fails the job before anything is written. */
  unzip(archive: string, folder: string): Job<void, UnzipProgress> {
    return new Job(async (report, signal) => {
      const { $qxFS: files, $qxHost: host } = this.qx
      if (!host.isAvailable) return this.#unpack(archive, folder, report)
      // The host works outside the application's file area and needs full paths.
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
    const bytes = new Uint8Array(await files.readFile(archive, files.FORMATARRAYBUFFER))
    // A zip bomb of half a megabyte can unpack to half a gigabyte.
    if ((await sizeOf(bytes)) > (await files.calculateFreeSpace())) {
      throw new DOMException('The archive is larger than the free space.', 'QuotaExceededError')
    }
    // `map` finishes before any write starts, so one name that `checkedPath` refuses stops the
    // whole archive.
    const entries = Object.entries(await readArchive(bytes)).map(([name, content]) => ({
      path: checkedPath(name),
      isFolder: /[/\\]$/.test(name),
      content,
    }))
    let loaded = 0
    const write = async ({ path, isFolder, content }: (typeof entries)[number]) => {
      const target = concatenatePaths(folder, path)
      await (isFolder ? files.createDir(target) : files.writeFile(target, content))
      // The writes run side by side, so `loaded` counts finished entries and says nothing about
      // which ones. An empty archive gives no report.
      report({ loaded: ++loaded, total: entries.length })
    }
    await Promise.all(entries.map(write))
  }
}

/** The size of all entries together, unpacked. */
async function sizeOf(bytes: Uint8Array): Promise<number> {
  let total = 0
  await readArchive(bytes, ({ size, originalSize }) => {
    // Of an uncompressed entry fflate copies all bytes, even if the entry declares a smaller size.
    total += Math.max(size, originalSize)
    // Refusing every entry keeps fflate from unpacking it; the filter only serves to see the
    // sizes.
    return false
  })
  return total
}

async function readArchive(bytes: Uint8Array, filter?: UnzipFileFilter): Promise<Unzipped> {
  // Loaded on demand, so that the library is fetched only when an archive is opened.
  const { unzip } = await import('fflate')
  return new Promise((resolve, reject) => {
    unzip(bytes, { filter }, (error, entries) => {
      if (error) reject(new ExpectedError('The archive is damaged.', { cause: error }))
      else resolve(entries)
    })
  })
}

function checkedPath(name: string): string {
  // Refuses absolute names such as `/x.txt` and `\x.txt`.
  if (/^[/\\]/.test(name)) throw new ExpectedError('The archive reaches out of its folder.')
  // Backslashes become slashes before the path is tidied, so `..\x.txt` meets the same treatment
  // as `../x.txt`, and `b\c.txt` ends up as `c.txt` in the folder `b`.
  return tidyPath(decodeZipName(name).replaceAll('\\', '/'))
}

declare module '@/kernel/services' {
  interface Services {
    $qxEmulatorZip: EmulatorZip
  }
}
