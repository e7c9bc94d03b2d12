import { readFile } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { Folder } from '../files/folder.ts'
import { sendFile } from './send-file.ts'

/** Values that replace those of the build's `config.json` for one run. */
export type ConfigOverrides = Record<string, unknown>

/** Whether this is one of the application's files that are made for the origin of a package. */
export function isContentPage(urlPath: string): boolean {
  return /^\/qx-content\/\w+\.\w+$/.test(urlPath)
}

/** The built page, as both the desktop program and the server for plain browsers send it. */
export class PageFiles {
  readonly #folder: Folder

  constructor(
    pageFolder: string,
    private readonly overrides?: ConfigOverrides,
  ) {
    this.#folder = new Folder(pageFolder)
  }

  async send(request: IncomingMessage, response: ServerResponse, urlPath: string): Promise<void> {
    // The application frames its blank page and the content pages; nothing may frame the application.
    const ancestors = urlPath === '/blank.html' ? "'self'" : "'none'"
    if (isContentPage(urlPath)) {
      // In a plain browser a package is of the application's site. A busy one must not hold it up.
      response.setHeader('Origin-Agent-Cluster', '?1')
    } else {
      response.setHeader('Content-Security-Policy', `frame-ancestors ${ancestors}`)
    }
    const file = await this.#folder.locate(urlPath === '/' ? 'index.html' : `.${urlPath}`)
    if (urlPath !== '/config.json' || !this.overrides) return sendFile(request, response, file)
    const configuration = { ...JSON.parse(await readFile(file, 'utf8')), ...this.overrides }
    response.writeHead(200, { 'Content-Type': 'application/json', 'Cache-Control': 'no-store' })
    response.end(JSON.stringify(configuration))
  }
}
