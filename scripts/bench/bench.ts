import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Browser, Page } from 'playwright-core'
import { createServer } from 'vite'
import { startHeadless, useHomeFolder } from '../../desktop/testing/program.ts'
import { PracticeServer } from '../../practice-site/http/server.ts'
import { openPage, openPageOnDisk, preparePages, windowHeight } from '../../tour/browser.ts'
import { Inspector } from '../../tour/inspector.ts'
import type { BuiltPages } from '../../tour/pages.ts'
import { Visitor } from '../../tour/visitor.ts'
import { root } from '../setup.mjs'

/** What one benchmark can open. Everything is closed when it ends. */
export class Bench {
  readonly #cleanUps: (() => unknown)[] = []
  #closeDesktop: (() => Promise<void>) | undefined

  constructor(
    private readonly browser: Browser,
    readonly pages: BuiltPages,
  ) {}

  /** The built application in a plain browser, with an empty profile and a practice site of its own. */
  async openApp(width = 1200): Promise<Visitor> {
    const page = await openPage(this.browser, width)
    this.onEnd(() => page.context().close())
    return this.#visit(page, width)
  }

  /** The same with its data on the disk, which takes longer to open than data in memory. */
  async openAppOnDisk(width = 1200): Promise<Visitor> {
    const page = await openPageOnDisk(await this.temporaryFolder(), width)
    this.onEnd(() => page.context().close())
    return this.#visit(page, width)
  }

  /** The same in the real desktop program, headless, on its first screen. One at a time. */
  async openDesktop(width = 1200): Promise<Visitor> {
    const pageFolder = await this.pages.folder('index.html')
    await this.useNewHome()
    const { page } = await this.startDesktop(pageFolder)
    await page.setViewportSize({ width, height: windowHeight })
    // The first document began to load before the visitor's init scripts were added.
    await page.reload()
    return this.#visit(page, width)
  }

  /**
   * Calls an exported function of a module under `src/` in an empty page, for benchmarks of services.
   * The module is served unbundled; arguments and result travel as plain data.
   */
  async runInPage<T = number>(module: string, name: string, ...args: unknown[]): Promise<T> {
    // No reload may interrupt a measurement.
    const quiet = { port: 0, hmr: false, ws: false, watch: null } as const
    const cacheDir = join(root, 'node_modules/.vite-bench')
    const server = await createServer({ root, cacheDir, logLevel: 'error', server: quiet })
    this.onEnd(() => server.close())
    await server.listen()
    const page = await this.browser.newPage()
    this.onEnd(() => page.close())
    page.on('pageerror', (error) => console.error(error))
    await page.goto(`${server.resolvedUrls?.local[0]}scripts/bench/index.html`)
    return page.evaluate<T>(
      `import('/${module}').then((m) => m.${name}(...${JSON.stringify(args)}))`,
    )
  }

  /** A server for practice sites in this process: `server.open('oakfield')`. */
  async startPracticeServer(): Promise<PracticeServer> {
    const server = new PracticeServer()
    await server.start()
    this.onEnd(() => server.close())
    return server
  }

  /** Starts the desktop program on a built page, for the user of the last `useNewHome`. */
  async startDesktop(pageFolder: string) {
    const program = await startHeadless({ pageFolder }, preparePages)
    if (!program) throw new Error('The desktop program runs already.')
    this.#closeDesktop = program.close
    this.onEnd(program.close)
    return program
  }

  /** Quits the desktop program; its user's data stays for the next start. */
  async closeDesktop(): Promise<void> {
    await this.#closeDesktop?.()
  }

  /** Gives the desktop program a user who has never started it. */
  async useNewHome(): Promise<void> {
    this.onEnd(useHomeFolder(await this.temporaryFolder()))
  }

  async temporaryFolder(): Promise<string> {
    const folder = await mkdtemp(join(tmpdir(), 'kelvra-bench-'))
    this.onEnd(() => rm(folder, { recursive: true, force: true, maxRetries: 5 }))
    return folder
  }

  onEnd(cleanUp: () => unknown) {
    this.#cleanUps.unshift(cleanUp)
  }

  async end(): Promise<void> {
    for (const cleanUp of this.#cleanUps.splice(0)) await cleanUp()
  }

  async #visit(page: Page, width: number): Promise<Visitor> {
    const screenshots = { folder: join(root, 'screenshots/bench'), atEveryStop: false }
    const inspector = new Inspector(page, width, screenshots)
    return new Visitor(inspector, this.pages, await this.startPracticeServer())
  }
}
