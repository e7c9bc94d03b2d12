import { createHmac } from 'node:crypto'
import { contentOrigin } from './addresses.ts'
import { Folder } from '../files/folder.ts'

/**
 * Gives each folder of downloaded pages its own origin, which isolates its scripts from the
 * application and from other folders. The host name is an HMAC of the path: unguessable, and stable
 * across restarts.
 */
export class ContentSites {
  readonly #folders = new Map<string, Folder>()

  constructor(
    private readonly files: Folder,
    private readonly key: string,
  ) {}

  async open(path: string): Promise<string> {
    const folder = new Folder(await this.files.locate(path))
    const label = createHmac('sha256', this.key)
      .update(this.files.name(path))
      .digest('hex')
      .slice(0, 40)
    this.#folders.set(label, folder)
    return `${contentOrigin(label)}/`
  }

  find(label: string): Folder | undefined {
    return this.#folders.get(label)
  }
}
