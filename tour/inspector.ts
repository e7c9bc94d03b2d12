import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { waitLimit } from '../src/testing/limits.ts'
import { windowHeight } from './browser.ts'
import { checkPage, ConsoleErrors } from './checks.ts'
import { IdleWatcher } from './idle.ts'
import { measureHiddenHeight } from './in-page.ts'

const maxScreenshotHeight = 2400

export interface StopOptions {
  /** The stop shows a loading state on purpose: do not wait for spinners and requests to end. */
  loading?: boolean
}

/** Checks the stops of one walk and collects the findings. */
export class Inspector {
  readonly findings: string[] = []
  readonly errors: ConsoleErrors
  readonly idle: IdleWatcher
  stops = 0

  constructor(
    readonly page: Page,
    readonly width: number,
    private readonly screenshots: { folder: string; atEveryStop: boolean },
  ) {
    this.errors = new ConsoleErrors(page)
    this.idle = new IdleWatcher(page)
  }

  async inspect(stop: string, options?: StopOptions): Promise<void> {
    this.stops++
    // Moves the pointer away, as hover styles would depend on where the last click happened to be.
    await this.page.mouse.move(0, 0)
    const activity = await this.idle.wait(waitLimit, options)
    const findings = [
      ...(activity ? [`never came to rest: ${activity}`] : []),
      ...(await checkPage(this.page)),
      ...this.errors.take(),
    ]
    this.findings.push(...findings.map((finding) => `${stop}: ${finding}`))
    if (this.screenshots.atEveryStop || findings.length) await this.#captureWhole(stop, options)
  }

  /** Saves a screenshot and returns its path. */
  async capture(name: string): Promise<string> {
    const file = `${name.toLowerCase().replace(/[^a-z0-9]+/g, '-')}-${this.width}.png`
    const path = join(this.screenshots.folder, file)
    await this.page.screenshot({ path })
    return path
  }

  /** Screens scroll inside the window, which is made higher: Playwright's `fullPage` would not show more. */
  async #captureWhole(name: string, options?: StopOptions): Promise<void> {
    const hidden = await this.page.evaluate(measureHiddenHeight)
    if (hidden) await this.#resize(Math.min(windowHeight + hidden, maxScreenshotHeight), options)
    await this.capture(name)
    if (hidden) await this.#resize(windowHeight, options)
  }

  async #resize(height: number, options?: StopOptions): Promise<void> {
    await this.page.setViewportSize({ width: this.width, height })
    await this.idle.wait(waitLimit, options)
  }
}
