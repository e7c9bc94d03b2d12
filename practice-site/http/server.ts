/*
 * Runs the HTTP server and leads each request to its site. The first part of the path names the
 * site; the remainder is read as an address relative to it, offered to the control API and
 * otherwise passed to `handle`. `send` then writes the outcome. The server has to be started
 * before a site is opened, because a site's URL contains the port.
 */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { withActivities } from '../activities/index.ts'
import { json, type Answer } from './answer.ts'
import { siteMakers, type SiteKind } from '../content/index.ts'
import { control } from './control.ts'
import type { Fault } from './faults.ts'
import { handle } from './handle.ts'
import { refuseWithStatus } from './route.ts'
import { Refusal } from '../refusal.ts'
import { readRequest, type SiteRequest } from './request.ts'
import { send } from './send.ts'
import { faults } from '../odd/oddities.ts'
import { makeOdd } from '../odd/site.ts'
import { PracticeSite } from '../site.ts'
import { startPage } from './start-page.ts'

interface Options {
  /** By default a free port. */
  port?: number
  host?: string
}

/** CORS: any origin may call, and read the headers that the application needs. */
const crossOrigin = {
  'Access-Control-Allow-Origin': '*',
  'Access-Control-Allow-Headers': '*',
  'Access-Control-Allow-Methods': 'GET, HEAD, POST',
  'Access-Control-Expose-Headers': 'Accept-Ranges, Content-Length, Content-Range, Retry-After',
}

/**
 * Hosts any number of sites, each under its own path so that no site's URL is a prefix of
 * another's.
 */
export class PracticeServer {
  readonly sites = new Map<string, PracticeSite>()
  readonly #server = createServer((request, response) => {
    this.#answer(request, response).catch((error) => {
      // A client that disconnected is not worth logging.
      if (!response.destroyed) console.error(error)
      // Headers may be out already, so the connection is broken instead of answered with an error.
      response.destroy()
    })
  })

  async start({ port = 0, host = '127.0.0.1' }: Options = {}): Promise<void> {
    await new Promise<void>((resolve, reject) => {
      // A failure to listen, such as a taken port, arrives as an event and not as an exception;
      // without this listener the promise would not reject.
      this.#server.once('error', reject).listen(port, host, resolve)
    })
  }

  get url(): string {
    // The address is null until the server listens. With port 0, this is where the port that the
    // system chose becomes known.
    const { address, port } = this.#server.address() as AddressInfo
    return `http://${address}:${port}`
  }

  open(name: string, kind: SiteKind = 'college'): PracticeSite {
    const isOdd = kind === 'odd'
    // A function, so that the site can build its state from the URL it is given. Activities are
    // added before the odd variant is derived from the result.
    const makeState = (url: string) => {
      const state = withActivities(siteMakers[kind](url), url)
      return isOdd ? makeOdd(state) : state
    }
    const site = new PracticeSite(`${this.url}/${name}`, makeState, isOdd ? faults : [])
    // Opening a name again replaces the site of that name.
    this.sites.set(name, site)
    return site
  }

  async close(): Promise<void> {
    // Closing starts first, to turn new connections away. It completes once the open ones have
    // ended, so held or silent requests would block it if they were not cut off next.
    const closed = new Promise((resolve) => this.#server.close(resolve))
    this.#server.closeAllConnections()
    await closed
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // Set before anything can be answered, so that errors and preflight requests carry these
    // headers too.
    for (const [name, value] of Object.entries(crossOrigin)) response.setHeader(name, value)
    if (request.method === 'OPTIONS') {
      response.writeHead(204).end()
      return
    }
    const { answer, fault } = await this.#ask(request)
    await send(response, answer, fault)
  }

  async #ask(incoming: IncomingMessage): Promise<{ answer: Answer; fault?: Fault }> {
    const address = incoming.url ?? '/'
    // `/oakfield/my/?a=1` gives the name `oakfield` and the rest `/my/?a=1`. For `/` nothing
    // matches, and the request belongs to no site.
    const [, name, rest] = address.match(/^\/([^/?]+)(.*)$/) ?? []
    const site = this.sites.get(name)
    const request = await readRequest(incoming, site ? rest || '/' : address)
    if (!site) return this.#askWithoutName(request)
    try {
      // Control comes before `handle`, so its commands are neither logged nor struck by faults.
      // That is why `clear-faults` gets through even when a fault affects every request.
      const answer = control(site, request)
      return answer ? { answer } : await handle(site, request)
    } catch (error) {
      if (error instanceof Refusal) return { answer: refuseWithStatus(error) }
      throw error
    }
  }

  /** URLs outside any site: the start page, `/control/open`, or the first site without its path. */
  async #askWithoutName(request: SiteRequest) {
    if (request.script === '/index.php') return { answer: startPage([...this.sites.values()]) }
    if (request.script === '/control/open') {
      const { kind } = JSON.parse(request.body.toString()) as { kind?: SiteKind }
      // With three sites open, the next one is `site3`. Without a `kind` it is a college.
      return { answer: json({ url: this.open(`site${this.sites.size}`, kind).url }) }
    }
    // A map keeps insertion order, so this is the site opened first. The address is passed on
    // unshortened.
    const [first] = this.sites.values()
    return handle(first, request)
  }
}

/** Starts one site on a server of its own. */
export async function startPracticeSite(options?: Options) {
  const server = new PracticeServer()
  await server.start(options)
  const site = server.open('oakfield')
  return {
    url: site.url,
    site,
    // A getter, so that callers see the site's current state even if the object has been replaced
    // since the start.
    get state() {
      return site.state
    },
    reset: () => site.reset(),
    close: () => server.close(),
  }
}
