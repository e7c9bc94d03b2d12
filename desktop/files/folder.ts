import { lstat, realpath, statfs } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from 'node:path'
import { refuse } from '../failure.ts'
import { ignore } from '../log.ts'

/** A root folder that no path may leave, by ".." or through a symlink. */
export class Folder {
  /** With "/" at the end, as the page knows it. */
  readonly path: string
  readonly #root: string
  /** The root with symlinks resolved, once it exists. */
  #realRoot: string | undefined

  constructor(path: string) {
    this.path = path
    this.#root = resolve(path)
  }

  /** Resolves a path and its symlinks. The file need not exist. */
  async locate(path: string): Promise<string> {
    return this.#check(path, await resolveSymlinks(this.#resolve(path)))
  }

  /** Like `locate`, but a final symlink is not followed, and the root itself is refused. */
  async locateItem(path: string): Promise<string> {
    const resolved = this.#resolve(path)
    if (resolved === this.#root) throw refuse('The application’s own folder stays.')
    return this.#check(path, join(await resolveSymlinks(dirname(resolved)), basename(resolved)))
  }

  /** The free disk space in bytes. */
  async freeSpace(): Promise<number> {
    const { bavail, bsize } = await statfs(await this.locate(''))
    return bavail * bsize
  }

  /** The full path as the page sees it, with forward slashes. */
  name(path: string): string {
    return this.path + relative(this.#root, this.#resolve(path)).replaceAll(sep, '/')
  }

  #resolve(path: string): string {
    const resolved = resolve(this.#root, path)
    if (!isInside(this.#root, resolved))
      throw refuse(`${path} lies outside the application’s folder.`)
    return resolved
  }

  async #check(path: string, resolved: string): Promise<string> {
    this.#realRoot ??= await realpath(this.#root).catch(ignore('resolve the root folder'))
    if (isInside(this.#realRoot ?? (await resolveSymlinks(this.#root)), resolved)) return resolved
    throw refuse(`${path} leads outside the application’s folder.`)
  }
}

function isInside(folder: string, path: string): boolean {
  const steps = relative(folder, path)
  return !isAbsolute(steps) && !/^\.\.(?=[\\/]|$)/.test(steps)
}

/** `realpath` that tolerates missing segments at the end of the path. */
async function resolveSymlinks(path: string): Promise<string> {
  try {
    return await realpath(path)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT' || dirname(path) === path) throw error
    // `realpath` found nothing. If the path exists by now and is no symlink, another call has created it.
    const isBrokenLink = await lstat(path).then(
      (stats) => stats.isSymbolicLink(),
      () => false,
    )
    if (isBrokenLink) throw refuse(`${path} leads nowhere.`)
    return join(await resolveSymlinks(dirname(path)), basename(path))
  }
}
