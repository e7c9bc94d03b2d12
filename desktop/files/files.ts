import { randomUUID } from 'node:crypto'
import { createReadStream } from 'node:fs'
import * as fs from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { Bytes } from '../server/calls.ts'
import { refuse } from '../failure.ts'
import type { Folder } from './folder.ts'
import type { HostEntry, NewItem } from '../host-api.ts'
import { ignore } from '../log.ts'

/** The folder for unfinished files, which are moved to their place when they are complete. */
const partialFolder = '.partial'

/** The page's file operations, confined to the application's folder. */
export class Files {
  constructor(private readonly folder: Folder) {}

  /** Deletes the temporary files that an earlier run left. */
  async cleanUp(): Promise<void> {
    await fs.rm(await this.#partials(), { recursive: true, force: true })
  }

  async stat(path: string): Promise<HostEntry> {
    return this.#entry(path, await this.folder.locate(path))
  }

  async list(path: string): Promise<HostEntry[]> {
    const names = await fs.readdir(await this.folder.locate(path))
    // Skip entries that were deleted meanwhile, and symlinks that leave the folder.
    const look = (name: string) => this.stat(join(path, name)).catch(ignore('list an entry'))
    const entries = await Promise.all(names.filter((name) => name !== partialFolder).map(look))
    return entries.filter((entry) => entry !== undefined)
  }

  async createFolder({ path, failIfExists }: NewItem): Promise<HostEntry> {
    const resolved = await this.folder.locate(path)
    await withParentFolder(resolved, () => fs.mkdir(resolved)).catch(allowExisting(failIfExists))
    return this.#entry(path, resolved)
  }

  async createFile({ path, failIfExists }: NewItem): Promise<HostEntry> {
    const resolved = await this.folder.locate(path)
    const create = () => fs.writeFile(resolved, '', { flag: 'wx' })
    await withParentFolder(resolved, create).catch(allowExisting(failIfExists))
    return this.#entry(path, resolved)
  }

  /**
   * Writes to a temporary file and renames it, so that no failure leaves half a file. The content is flushed
   * first, or a power cut could leave an empty attachment. Downloads, which can be repeated, skip that.
   */
  async writeFile(
    { path, failIfExists }: NewItem,
    content: Bytes,
    { flush = true } = {},
  ): Promise<HostEntry> {
    const resolved = await this.folder.locate(path)
    const partial = join(await this.#partials(), randomUUID())
    const file = await withParentFolder(partial, () => fs.open(partial, 'wx'))
    try {
      await pipeline(content, file.createWriteStream({ flush }))
      if (failIfExists)
        await withParentFolder(resolved, () => fs.writeFile(resolved, '', { flag: 'wx' }))
      await withParentFolder(resolved, () => fs.rename(partial, resolved))
    } catch (error) {
      await fs.rm(partial, { force: true })
      throw error
    }
    return this.#entry(path, resolved)
  }

  async readFile(input: { path: string; start?: number; end?: number }) {
    const { path, start = 0, end = Infinity } = input
    const resolved = await this.folder.locate(path)
    const entry = await this.#entry(path, resolved)
    const isEmpty = end <= start
    return {
      ...entry,
      body: isEmpty ? Readable.from([]) : createReadStream(resolved, { start, end: end - 1 }),
    }
  }

  async remove(path: string): Promise<void> {
    const resolved = await this.folder.locateItem(path)
    const isFolder = (await fs.lstat(resolved)).isDirectory()
    await (isFolder ? fs.rmdir(resolved) : fs.unlink(resolved))
  }

  async removeTree(path: string): Promise<void> {
    await fs.rm(await this.folder.locateItem(path), { recursive: true })
  }

  async copy({ from, to }: { from: string; to: string }): Promise<HostEntry> {
    const source = await this.folder.locate(from)
    if ((await fs.stat(source)).isFile()) {
      return this.writeFile({ path: to }, createReadStream(source))
    }
    await fs.cp(source, await this.folder.locateItem(to), {
      recursive: true,
      filter: async (item) => !(await fs.lstat(item)).isSymbolicLink(),
    })
    return this.stat(to)
  }

  async move({ from, to }: { from: string; to: string }): Promise<HostEntry> {
    const source = await this.folder.locateItem(from)
    const target = await this.folder.locateItem(to)
    await withParentFolder(target, () => fs.rename(source, target))
    return this.stat(to)
  }

  freeSpace(): Promise<number> {
    return this.folder.freeSpace()
  }

  #partials(): Promise<string> {
    return this.folder.locateItem(partialFolder)
  }

  /** The entry for a path, given its resolved location. */
  async #entry(path: string, resolved: string): Promise<HostEntry> {
    const stats = await fs.stat(resolved)
    const kind = stats.isDirectory() ? 'folder' : stats.isFile() ? 'file' : undefined
    if (!kind) throw refuse(`${path} is neither a file nor a folder.`)
    const name = this.folder.name(path)
    return {
      name: basename(name),
      path: kind === 'folder' && !name.endsWith('/') ? `${name}/` : name,
      kind,
      size: stats.size,
      modified: stats.mtimeMs,
    }
  }
}

/** Makes something in a folder. That usually exists, so it is created only after an ENOENT. */
async function withParentFolder<T>(resolved: string, make: () => Promise<T>): Promise<T> {
  try {
    return await make()
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
    await fs.mkdir(dirname(resolved), { recursive: true })
    return make()
  }
}

function allowExisting(failIfExists = false) {
  return (error: NodeJS.ErrnoException) => {
    if (error.code !== 'EEXIST' || failIfExists) throw error
  }
}
