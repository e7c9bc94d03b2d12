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

/** Holds files until they are complete. */
const partialFolder = '.partial'

/** The application's files, as the page may use them. */
export class Files {
  constructor(private readonly folder: Folder) {}

  /** Throws away what an earlier run left half written. */
  async cleanUp(): Promise<void> {
    await fs.rm(await this.#partials(), { recursive: true, force: true })
  }

  async stat(path: string): Promise<HostEntry> {
    return this.#look(path, await this.folder.locate(path))
  }

  async list(path: string): Promise<HostEntry[]> {
    const names = await fs.readdir(await this.folder.locate(path))
    // An item that vanished meanwhile, or leads out of the folder, is not part of it.
    const look = (name: string) => this.stat(join(path, name)).catch(() => undefined)
    const entries = await Promise.all(names.filter((name) => name !== partialFolder).map(look))
    return entries.filter((entry) => entry !== undefined)
  }

  async createFolder({ path, failIfExists }: NewItem): Promise<HostEntry> {
    const place = await this.folder.locate(path)
    await inFolder(place, () => fs.mkdir(place)).catch(allowExisting(failIfExists))
    return this.#look(path, place)
  }

  async createFile({ path, failIfExists }: NewItem): Promise<HostEntry> {
    const place = await this.folder.locate(path)
    const create = () => fs.writeFile(place, '', { flag: 'wx' })
    await inFolder(place, create).catch(allowExisting(failIfExists))
    return this.#look(path, place)
  }

  /** Replaces a file once its new content is complete, so that no failure leaves half of it. */
  async writeFile({ path, failIfExists }: NewItem, content: Bytes): Promise<HostEntry> {
    const place = await this.folder.locate(path)
    const partial = join(await this.#partials(), randomUUID())
    const file = await inFolder(partial, () => fs.open(partial, 'wx'))
    try {
      await pipeline(content, file.createWriteStream())
      if (failIfExists) await inFolder(place, () => fs.writeFile(place, '', { flag: 'wx' }))
      await inFolder(place, () => fs.rename(partial, place))
    } catch (error) {
      await fs.rm(partial, { force: true })
      throw error
    }
    return this.#look(path, place)
  }

  async readFile(input: { path: string; start?: number; end?: number }) {
    const { path, start = 0, end = Infinity } = input
    const place = await this.folder.locate(path)
    const entry = await this.#look(path, place)
    const isEmpty = end <= start
    return {
      ...entry,
      body: isEmpty ? Readable.from([]) : createReadStream(place, { start, end: end - 1 }),
    }
  }

  async remove(path: string): Promise<void> {
    const place = await this.folder.locateItem(path)
    const isFolder = (await fs.lstat(place)).isDirectory()
    await (isFolder ? fs.rmdir(place) : fs.unlink(place))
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
    await inFolder(target, () => fs.rename(source, target))
    return this.stat(to)
  }

  async freeSpace(): Promise<number> {
    const { bavail, bsize } = await fs.statfs(await this.folder.locate(''))
    return bavail * bsize
  }

  #partials(): Promise<string> {
    return this.folder.locateItem(partialFolder)
  }

  /** What lies at the place that was found for a path. */
  async #look(path: string, place: string): Promise<HostEntry> {
    const stats = await fs.stat(place)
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

/** Most items have their folder already, so it is made only when the first attempt misses it. */
async function inFolder<T>(place: string, make: () => Promise<T>): Promise<T> {
  try {
    return await make()
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
    await fs.mkdir(dirname(place), { recursive: true })
    return make()
  }
}

function allowExisting(failIfExists = false) {
  return (error: NodeJS.ErrnoException) => {
    if (error.code !== 'EEXIST' || failIfExists) throw error
  }
}
