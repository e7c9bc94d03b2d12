import { lstat, realpath } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from 'node:path'
import { refuse } from '../failure.ts'

/** The one folder in which the page may do anything. */
export class Folder {
  /** With "/" at the end, as the page knows it. */
  readonly path: string
  readonly #root: string
  /** Where that really is, once it exists. */
  #realRoot: string | undefined

  constructor(path: string) {
    this.path = path
    this.#root = resolve(path)
  }

  /** The real place behind a path, which may not exist yet. */
  async locate(path: string): Promise<string> {
    return this.#check(path, await realPlace(this.#resolve(path)))
  }

  /** The same for an item itself: a link is not followed, and the folder's own root is refused. */
  async locateItem(path: string): Promise<string> {
    const place = this.#resolve(path)
    if (place === this.#root) throw refuse('The application’s own folder stays.')
    return this.#check(path, join(await realPlace(dirname(place)), basename(place)))
  }

  /** How the page names an item. */
  name(path: string): string {
    return this.path + relative(this.#root, this.#resolve(path)).replaceAll(sep, '/')
  }

  #resolve(path: string): string {
    const place = resolve(this.#root, path)
    if (!isInside(this.#root, place)) throw refuse(`${path} lies outside the application’s folder.`)
    return place
  }

  async #check(path: string, place: string): Promise<string> {
    this.#realRoot ??= await realpath(this.#root).catch(() => undefined)
    if (isInside(this.#realRoot ?? (await realPlace(this.#root)), place)) return place
    throw refuse(`${path} leads outside the application’s folder.`)
  }
}

function isInside(folder: string, path: string): boolean {
  const steps = relative(folder, path)
  return !isAbsolute(steps) && !/^\.\.(?=[\\/]|$)/.test(steps)
}

/** Follows every link on the way; what is missing at the end of the path is taken as it stands. */
async function realPlace(path: string): Promise<string> {
  try {
    return await realpath(path)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT' || dirname(path) === path) throw error
    // Anything else that is there now has just been made by another call.
    const isBrokenLink = await lstat(path).then(
      (stats) => stats.isSymbolicLink(),
      () => false,
    )
    if (isBrokenLink) throw refuse(`${path} leads nowhere.`)
    return join(await realPlace(dirname(path)), basename(path))
  }
}
