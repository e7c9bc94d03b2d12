import { mkdtemp, rm } from 'node:fs/promises'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { chromium, type Browser, type Page } from 'playwright-core'
import { build, type Plugin } from 'vite'
import { answerShapes } from '../../build-tools/answer-shapes.ts'
import { appFiles } from '../../build-tools/app-files.ts'
import { servePage } from '../../desktop/server/page-server.ts'
import { PracticeServer } from '../../practice-site/http/server.ts'
import { loadAnswerTypes } from '../../practice-site/odd/answers.ts'
import type { KindSummary } from '../../src/testing/soak/protocol.ts'
import { findBrowser, testSwitches } from '../browser.mjs'
import { root } from '../setup.mjs'
import { openDevice } from './device.ts'
import { History, type HistoryOptions, type Outcome } from './history.ts'

/** Milliseconds after which a history counts as hanging. */
const timeLimit = 600_000

/** No screen is ever shown, and compiling them would be most of the build. */
const withoutScreens: Plugin = {
  name: 'without-screens',
  enforce: 'pre',
  load: (id) => (id.endsWith('.vue') ? { code: 'export default {}', moduleType: 'js' } : undefined),
}

/** The built page, a browser and a practice server, for any number of histories. */
export class Soak {
  /** Pages of earlier histories. Opening a new one would take a third of a history's time. */
  readonly #idlePages: Page[] = []

  private constructor(
    private readonly browser: Browser,
    private readonly sites: PracticeServer,
    private readonly origin: string,
    readonly close: () => Promise<void>,
  ) {}

  static async open(): Promise<Soak> {
    const folder = await mkdtemp(join(tmpdir(), 'kelvra-soak-'))
    await buildPage(folder)
    // Blocks for a second. During a history, the device would take the site for silent.
    loadAnswerTypes()
    const pages = await servePage(folder, 0)
    const sites = new PracticeServer()
    await sites.start()
    const browser = await chromium.launch({ executablePath: findBrowser(), args: testSwitches })
    const origin = `http://localhost:${(pages.address() as AddressInfo).port}`
    return new Soak(browser, sites, origin, async () => {
      await browser.close()
      pages.close().closeAllConnections()
      await sites.close()
      await rm(folder, { recursive: true, force: true })
    })
  }

  /** The kinds of work with these names, or all. */
  async kinds(names?: string[]): Promise<KindSummary[]> {
    const page = await this.#openPage()
    const { device, app } = await openDevice(page, this.origin)
    await device('start', { kinds: [], clockError: 0 })
    const known = await app('kinds')
    this.#idlePages.push(page)
    const find = (name: string) => {
      const kind = known.find((kind) => kind.name === name)
      if (kind) return kind
      throw new Error(`No kind "${name}" among ${known.map((kind) => kind.name).join(', ')}.`)
    }
    return names?.map(find) ?? known
  }

  /** Plays a history on a new device and a new site. What goes wrong is among its `problems`. */
  async play(seed: number, options: HistoryOptions): Promise<Outcome> {
    const page = this.#idlePages.pop() ?? (await this.#openPage())
    const name = `soak-${crypto.randomUUID()}`
    let isOver = false
    try {
      const remote = await openDevice(page, this.origin)
      const history = new History(seed, this.sites.open(name), remote, options)
      const hang = wait(timeLimit, undefined, { ref: false }).then(() => {
        throw new Error('The history hangs.')
      })
      await Promise.race([history.play(), hang]).then(
        () => (isOver = true),
        (error) => history.outcome.problems.push(String(error)),
      )
      return history.outcome
    } finally {
      if (isOver) this.#idlePages.push(page)
      else await page.context().close()
      this.sites.sites.delete(name)
    }
  }

  async #openPage(): Promise<Page> {
    return (await this.browser.newContext({ locale: 'en-GB' })).newPage()
  }
}

async function buildPage(outDir: string) {
  const entry = (name: string) => join(root, `src/testing/soak/${name}.ts`)
  await build({
    root,
    configFile: false,
    logLevel: 'error',
    plugins: [withoutScreens, answerShapes(root), appFiles(root)],
    resolve: { alias: { '@': join(root, 'src') } },
    build: {
      outDir,
      minify: false,
      reportCompressedSize: false,
      rolldownOptions: {
        input: { device: entry('device'), frame: entry('frame') },
        output: { entryFileNames: '[name].js' },
      },
    },
  })
}
