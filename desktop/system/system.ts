import { existsSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { dirname } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import type { Folder } from '../files/folder.ts'
import { OpenedCopies } from '../files/opened-copies.ts'
import { ignore } from '../log.ts'
import { isDocumentOrMedia } from './openable-types.ts'
import type { Launch } from './programs.ts'

const externalSchemes = ['http:', 'https:', 'ftp:', 'mailto:', 'tel:', 'geo:', 'sms:', 'webcal:']

interface Opener {
  /** Opens a URL with its default application. */
  open(address: string): Promise<boolean>
  /** Reveals a file in the file manager. */
  show(path: string): Promise<boolean>
}

/** Each platform's commands for opening and revealing. */
function opener(launch: Launch, platform: NodeJS.Platform): Opener {
  if (platform === 'win32') {
    return {
      open: (address) => launch('rundll32', 'url.dll,FileProtocolHandler', address),
      // Explorer exits with 1 even on success.
      show: async (path) => {
        await launch('explorer', `/select,${path}`)
        return true
      },
    }
  }
  if (platform === 'darwin') {
    return {
      open: (address) => launch('open', address),
      show: (path) => launch('open', '-R', path),
    }
  }
  return {
    open: (address) => launch('xdg-open', address),
    show: async (path) =>
      (await launch('gdbus', ...showItems(path))) || launch('xdg-open', dirname(path)),
  }
}

/** The D-Bus call that selects the file in the file manager. */
function showItems(path: string): string[] {
  const manager = ['--dest', 'org.freedesktop.FileManager1', '--object-path']
  const call = [
    '/org/freedesktop/FileManager1',
    '--method',
    'org.freedesktop.FileManager1.ShowItems',
  ]
  const address = pathToFileURL(path).href.replaceAll("'", '%27')
  return ['call', '--session', '--timeout', '2', ...manager, ...call, `['${address}']`, '']
}

/** Opens files and URLs with other applications. */
export class System {
  readonly #opener: Opener
  readonly #copies: OpenedCopies

  constructor(
    private readonly folder: Folder,
    /** The custom URL scheme. */
    private readonly scheme: string,
    launch: Launch,
    platform = process.platform,
  ) {
    this.#opener = opener(launch, platform)
    this.#copies = new OpenedCopies(folder)
  }

  /** Deletes the copies that earlier runs have made for other programs. */
  cleanUp(): Promise<void> {
    return this.#copies.cleanUp()
  }

  /** Deletes the copies of a folder's files, except those that other programs have changed. */
  discardCopies(folder: string): Promise<void> {
    return this.#copies.discard(folder)
  }

  async openItem(item: string): Promise<boolean> {
    const original = await this.#find(item)
    if (!original) return false
    if ((await stat(original)).isDirectory()) return this.#opener.show(original)
    const path = await this.#copies.make(original)
    const isOpened = isDocumentOrMedia(path) && (await this.#opener.open(pathToFileURL(path).href))
    return isOpened || this.#opener.show(path)
  }

  async showInFolder(item: string): Promise<boolean> {
    const path = await this.#find(item)
    return !!path && this.#opener.show(path)
  }

  async openExternal(url: string): Promise<boolean> {
    if (!URL.canParse(url)) return false
    const { protocol, href } = new URL(url)
    if (![...externalSchemes, `${this.scheme}:`].includes(protocol)) return false
    return this.#opener.open(href)
  }

  /** The resolved path of an existing file inside the application's folder. */
  async #find(item: string): Promise<string | undefined> {
    const path = await this.folder.locate(toPath(item)).catch(ignore('locate an item'))
    return path && existsSync(path) ? path : undefined
  }
}

/** The path of an item, which may be given as a file: URL, percent-encoded or not. */
function toPath(item: string): string {
  if (!item.startsWith('file://')) return item
  const path = item.slice('file://'.length)
  if (existsSync(path)) return path
  try {
    return fileURLToPath(item)
  } catch {
    return path
  }
}
