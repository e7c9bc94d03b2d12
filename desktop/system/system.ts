import { existsSync } from 'node:fs'
import { dirname } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import type { Folder } from '../files/folder.ts'
import type { Launch } from './programs.ts'

/** Opening these runs them; the user finds them in their folder instead. */
const isProgram =
  /\.(app|appimage|application|appref-ms|bat|chm|cmd|com|command|cpl|desktop|dll|exe|fileloc|gadget|hta|inetloc|inf|jar|jnlp|js|jse|lnk|msc|msi|msp|pif|pkg|ps1|py|pyc|pyw|pyz|pyzw|reg|run|scf|scr|settingcontent-ms|sh|terminal|tool|url|vb|vbe|vbs|workflow|ws|wsf|wsh)$/i

const outsideSchemes = ['http:', 'https:', 'mailto:', 'tel:', 'geo:']

interface Opener {
  /** With the program that the system has for a file or an address. */
  open(address: string): Promise<boolean>
  /** A file in its folder. */
  show(path: string): Promise<boolean>
}

/** The system's own ways to open things. */
function opener(launch: Launch, platform: NodeJS.Platform): Opener {
  if (platform === 'win32') {
    return {
      open: (address) => launch('rundll32', 'url.dll,FileProtocolHandler', address),
      // The file manager's exit code says nothing.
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

/** Asks the file manager to mark the file, which an opened folder does not do. */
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

/** Hands files and addresses to the user's other programs. */
export class System {
  readonly #opener: Opener

  constructor(
    private readonly folder: Folder,
    /** The application's own scheme. */
    private readonly scheme: string,
    launch: Launch,
    platform = process.platform,
  ) {
    this.#opener = opener(launch, platform)
  }

  async openItem(item: string): Promise<boolean> {
    const path = await this.#find(item)
    if (!path) return false
    if (!isProgram.test(path) && (await this.#opener.open(pathToFileURL(path).href))) return true
    return this.#opener.show(path)
  }

  async showInFolder(item: string): Promise<boolean> {
    const path = await this.#find(item)
    return !!path && this.#opener.show(path)
  }

  async openExternal(url: string): Promise<boolean> {
    if (!URL.canParse(url)) return false
    const { protocol, href } = new URL(url)
    if (![...outsideSchemes, `${this.scheme}:`].includes(protocol)) return false
    return this.#opener.open(href)
  }

  /** The real place of a file that is there and belongs to the application. */
  async #find(item: string): Promise<string | undefined> {
    const path = await this.folder.locate(toPath(item)).catch(() => undefined)
    return path && existsSync(path) ? path : undefined
  }
}

/** Takes "file://" addresses too, whether or not somebody has encoded them. */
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
