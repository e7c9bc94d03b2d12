/*
 * Shares one build and one local server per entry among its callers, until `close` ends the
 * servers and deletes the folders.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import type { Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build } from 'vite'
import { servePage } from '../desktop/server/page-server.ts'
import { root } from '../scripts/setup.mjs'

export type Entry = 'index.html' | 'gallery.html'

/** Production builds of the application and the gallery, made on first use in temporary folders. */
export class BuiltPages {
  readonly #urls = new Map<Entry, Promise<string>>()
  readonly #folders = new Map<Entry, string>()
  readonly #servers: Server[] = []

  url(entry: Entry): Promise<string> {
    // The map holds promises, stored before anything is awaited, so walks that ask at the same
    // time share one build. A failed build stays stored too: later calls get the same rejection.
    const url = this.#urls.get(entry) ?? this.#buildAndServe(entry)
    this.#urls.set(entry, url)
    return url
  }

  async folder(entry: Entry): Promise<string> {
    await this.url(entry)
    return this.#folders.get(entry)!
  }

  async close(): Promise<void> {
    // `close` alone only stops new connections and lets active ones go on.
    for (const server of this.#servers) server.close().closeAllConnections()
    await Promise.all(
      [...this.#folders.values()].map((folder) => rm(folder, { recursive: true, force: true })),
    )
  }

  async #buildAndServe(entry: Entry): Promise<string> {
    const outDir = await mkdtemp(join(tmpdir(), 'kelvra-tour-'))
    // Noted before the build, so that `close` also deletes what a failed build leaves.
    this.#folders.set(entry, outDir)
    await build({
      root,
      logLevel: 'error',
      build: { outDir, reportCompressedSize: false, rolldownOptions: { input: join(root, entry) } },
    })
    // Port 0 has the system pick a free port, read back below.
    const server = await servePage(outDir, 0)
    this.#servers.push(server)
    const { port } = server.address() as AddressInfo
    return `http://localhost:${port}/${entry === 'index.html' ? '' : entry}`
  }
}
