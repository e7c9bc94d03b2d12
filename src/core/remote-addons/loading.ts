import { ExpectedError, ignore } from '@/kernel/log'
import { addModules, type Module } from '@/kernel/module'
import type { Services } from '@/kernel/services'

/** Replaced in an add-on's script by the URL of its folder. */
const folderPlaceholder = '$ADDONPATH$'

/** Loads unpacked add-ons, each at most once per page load. */
export class AddonLoading {
  readonly #loads = new Map<string, Promise<void>>()
  readonly #started = new Set<string>()

  constructor(private readonly qx: Services) {}

  /** How many add-ons run in this page, or are about to. */
  get count(): number {
    return this.#started.size
  }

  /** `mayStart` is checked just before the script runs, because an add-on cannot be unloaded. */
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
    const texts = await files.getDir(`${folder}/lang`).catch(ignore('find an add-on’s texts'))
    const styles = await files
      .getFile(`${folder}/styles.css`)
      .catch(ignore('find an add-on’s styles'))
    await loadNamedIcons().catch(ignore('load the icons of add-ons'))
    if (!mayStart()) throw new ExpectedError('The user has left the site.')
    this.#started.add(folder)
    let modules: Module[]
    try {
      if (texts) await language.registerLanguageFolder(`${address}/lang`)
      modules = await importModules(script)
    } catch (error) {
      this.#started.delete(folder)
      throw error
    }
    // The add-on counts as started even if this throws, because its registrations stay.
    addModules(this.qx.$qxInjector, modules)
    if (styles) linkStyles(styles.toURL())
  }
}

/** Modules cannot be imported from filesystem: URLs, so this goes through a blob URL. */
async function importModules(script: string): Promise<Module[]> {
  const address = URL.createObjectURL(new Blob([script], { type: 'text/javascript' }))
  try {
    const exported = (await import(/* @vite-ignore */ address)) as { default: Module | Module[] }
    return [exported.default].flat()
  } finally {
    URL.revokeObjectURL(address)
  }
}

/**
 * Lets `IonIcon` draw icons by class, such as "ion-ribbon-b". It looks names up in a map that Ionicons shares, where
 * an add-on may also have registered icons of its own.
 */
async function loadNamedIcons() {
  const { findIcon } = await import('../ui/named-icons')
  const shared: { Ionicons?: { map: Map<string, string> } } = window as object
  const { map } = (shared.Ionicons ??= { map: new Map() })
  // Finds nothing for other names: `addIcons` registers an icon only if its name is free.
  const find = (name: string) => (name.startsWith('ion-') ? findIcon(name) : undefined)
  map.get = (name) => Map.prototype.get.call(map, name) ?? find(name)
}

function linkStyles(address: string) {
  const link = document.createElement('link')
  link.rel = 'stylesheet'
  link.className = 'remoteaddonstyles'
  link.href = address
  document.head.append(link)
}
