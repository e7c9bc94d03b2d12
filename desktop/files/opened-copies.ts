import { constants } from 'node:fs'
import * as fs from 'node:fs/promises'
import { basename, join, sep } from 'node:path'
import { freeNames } from '../../src/core/files/free-names.ts'
import { withoutDigest } from '../../src/core/files/pooled-names.ts'
import { ignore } from '../log.ts'
import type { Folder } from './folder.ts'

const copiesFolder = 'opened'

/** Lists the copies with their size and modification time, one a line. */
const listFile = '.copies'

interface Copy {
  name: string
  /** Bytes. */
  size: number
  /** Milliseconds since 1970. */
  modified: number
}

/**
 * Copies of files, which other programs open because an original may be replaced or deleted at any time. They
 * are read-only, so that a program asks where to save changes. That may well be the copies' own folder, where
 * "Save as" begins. So nothing in there is ever replaced, and only unchanged copies are deleted.
 */
export class OpenedCopies {
  /** The copies of this run, by the path and version of the original. */
  readonly #copies = new Map<string, { original: string; copy: Promise<Copy> }>()

  constructor(private readonly folder: Folder) {}

  /** Deletes the copies of earlier runs. */
  async cleanUp(): Promise<void> {
    const list = await this.#locate(listFile)
    const lines = await fs.readFile(list, 'utf8').catch(ignore('read the list of opened files'))
    if (!lines) return
    const left = await Promise.all(lines.split('\n').map((line) => this.#remove(line)))
    await fs.writeFile(list, left.join(''))
  }

  /** The path of a file's copy. Opening a file again gives the same one, unless either has changed. */
  async make(original: string): Promise<string> {
    const { size, mtimeMs } = await fs.stat(original)
    const version = `${size} ${mtimeMs} ${original}`
    const copy = this.#reuse(this.#copies.get(version)?.copy).then(
      (known) => known ?? this.#copy(original),
    )
    this.#copies.set(version, { original, copy })
    return this.#locate((await copy).name)
  }

  /** Deletes the copies of the files that lay in a folder, such as that of a deleted account. */
  async discard(folder: string): Promise<void> {
    const path = (await this.folder.locate(folder)) + sep
    const discarded = [...this.#copies.values()].filter(({ original }) => original.startsWith(path))
    for (const { copy } of discarded) {
      const made = await copy.catch(ignore('make a copy'))
      // On Windows, a copy that is in use stays until the next start.
      if (made) await this.#removeUnchanged(made)
    }
  }

  async #reuse(copy: Promise<Copy> | undefined): Promise<Copy | undefined> {
    const known = await copy?.catch(ignore('make an earlier copy'))
    return known && (await this.#isUnchanged(known)) ? known : undefined
  }

  async #copy(original: string): Promise<Copy> {
    await fs.mkdir(await this.#locate(''), { recursive: true })
    const name = await this.#copyUnderFreeName(original)
    const path = await this.#locate(name)
    await fs.chmod(path, 0o444)
    const { size, mtimeMs: modified } = await fs.stat(path)
    // If this fails, as on a full disk, no later start deletes the copy.
    const listed = fs.appendFile(await this.#locate(listFile), `${size} ${modified} ${name}\n`)
    await listed.catch(ignore('list a copy'))
    return { name, size, modified }
  }

  async #copyUnderFreeName(original: string): Promise<string> {
    const wanted = withoutDigest(basename(original))
    for (;;) {
      const name = freeNames(await fs.readdir(await this.#locate('')))(wanted)
      try {
        await copyOrLink(original, await this.#locate(name))
        return name
      } catch (error) {
        // Another file has taken the name since it was chosen.
        if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
      }
    }
  }

  async #isUnchanged({ name, size, modified }: Copy): Promise<boolean> {
    const stats = await fs.stat(await this.#locate(name)).catch(ignore('look at a copy'))
    return stats?.size === size && stats.mtimeMs === modified
  }

  /** Deletes a listed copy. Resolves to the line to keep if it is in use, which only Windows reports. */
  async #remove(line: string): Promise<string> {
    const [, size, modified, name] = line.match(/^(\d+) ([\d.]+) (.+)$/) ?? []
    const copy = { name, size: Number(size), modified: Number(modified) }
    return !name || (await this.#removeUnchanged(copy)) ? '' : `${line}\n`
  }

  /** Deletes a copy that is as it was made. Resolves to false if it is in use, which only Windows reports. */
  async #removeUnchanged(copy: Copy): Promise<boolean> {
    if (!(await this.#isUnchanged(copy))) return true
    return fs.rm(await this.#locate(copy.name)).then(
      () => true,
      () => false,
    )
  }

  #locate(name: string): Promise<string> {
    return this.folder.locate(join(copiesFolder, name))
  }
}

/**
 * Copies a file, or makes a hard link if the disk is full: that keeps the content when a download replaces
 * the original.
 */
async function copyOrLink(original: string, target: string): Promise<void> {
  try {
    await fs.copyFile(original, target, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOSPC') throw error
    await fs.link(original, target)
  }
}
