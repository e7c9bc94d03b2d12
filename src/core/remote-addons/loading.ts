import { addModules, type Module } from '@/kernel/module'
import type { Services } from '@/kernel/services'

/** Stands in an add-on's script for the address of its folder. */
const folderPlaceholder = '$ADDONPATH$'

/** Brings unpacked add-ons to life, each once a run. */
export class AddonLoading {
  readonly #loads = new Map<string, Promise<void>>()
  readonly #started = new Set<string>()

  constructor(private readonly qx: Services) {}

  /** How many add-ons run in this page, or are about to. */
  get count(): number {
    return this.#started.size
  }

  /** `mayStart` is asked at the last moment: what runs once cannot be taken out again. */
  load(folder: string, mayStart: () => boolean): Promise<void> {
    const known = this.#loads.get(folder)
    if (known) return known
    const load = this.#load(folder, mayStart)
    this.#loads.set(folder, load)
    load.catch(() => this.#loads.delete(folder))
    return load
  }

  async #load(folder: string, mayStart: () => boolean): Promise<void> {
    const { $qxFS: files, $qxLang: language } = this.qx
    const address = (await files.getDir(folder)).toURL().replace(/\/$/, '')
    const text = await files.readFile(`${folder}/addon.js`)
    const script = text.replaceAll(folderPlaceholder, () => address)
    const texts = await files.getDir(`${folder}/lang`).catch(() => undefined)
    const styles = await files.getFile(`${folder}/styles.css`).catch(() => undefined)
    if (!mayStart()) throw new Error('The user has left the site.')
    this.#started.add(folder)
    let modules: Module[]
    try {
      if (texts) await language.registerLanguageFolder(`${address}/lang`)
      modules = await importModules(script)
    } catch (error) {
      this.#started.delete(folder)
      throw error
    }
    // It counts even when this fails: what it has registered by then stays in the page.
    addModules(this.qx.$qxInjector, modules)
    if (styles) linkStyles(styles.toURL())
  }
}

/** Browsers import nothing from their sandboxed file system, so the script is given by its text. */
async function importModules(script: string): Promise<Module[]> {
  const address = URL.createObjectURL(new Blob([script], { type: 'text/javascript' }))
  try {
    const exported = (await import(/* @vite-ignore */ address)) as { default: Module | Module[] }
    return [exported.default].flat()
  } finally {
    URL.revokeObjectURL(address)
  }
}

function linkStyles(address: string) {
  const link = document.createElement('link')
  link.rel = 'stylesheet'
  link.className = 'remoteaddonstyles'
  link.href = address
  document.head.append(link)
}
