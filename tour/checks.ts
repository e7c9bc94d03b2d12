import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import type Axe from 'axe-core'
import type { ConsoleMessage, Page } from 'playwright-core'
import { findRawTexts, findOverflow } from './in-page.ts'

const axeSource = readFileSync(
  createRequire(import.meta.url).resolve('axe-core/axe.min.js'),
  'utf8',
)

/** What is wrong with the page as it stands, one line for each finding. */
export async function checkPage(page: Page): Promise<string[]> {
  return [
    ...(await findViolations(page)),
    ...(await page.evaluate(findRawTexts)).map((text) => `raw text: ${text}`),
    ...(await page.evaluate(findOverflow)).map((what) => `wider than the window: ${what}`),
  ]
}

async function findViolations(page: Page): Promise<string[]> {
  // Evaluated through the debugger, so the content security policy can stay in force.
  if (!(await page.evaluate(() => 'axe' in window))) await page.evaluate(`${axeSource}\nundefined`)
  const violations = await page.evaluate(runAxe)
  return violations.map(({ id, nodes: [first, ...others] }) => {
    const reason = first.failureSummary?.split('\n')[1]?.trim()
    const more = others.length ? ` (and ${others.length} more)` : ''
    return `axe ${id}: ${reason} At ${first.target.flat().join(' > ')}: ${first.html.slice(0, 160)}${more}`
  })
}

/** Runs in the page. A finding has its rule's impact, so rules below "serious" need not run. */
async function runAxe(): Promise<Axe.Result[]> {
  // `getRules()` does not give the impact.
  const { axe } = window as unknown as { axe: typeof Axe & { _audit: { rules: Axe.Rule[] } } }
  const lesser = axe._audit.rules.filter(
    ({ impact }) => impact === 'minor' || impact === 'moderate',
  )
  const { violations } = await axe.run({
    resultTypes: ['violations'],
    // Frames show the site's pages, not ours.
    iframes: false,
    preload: false,
    rules: {
      ...Object.fromEntries(lesser.map(({ id }) => [id, { enabled: false }])),
      'label-content-name-mismatch': { enabled: true },
    },
  })
  return violations
}

/** Collects console errors and uncaught exceptions. */
export class ConsoleErrors {
  readonly #expected: RegExp[] = []
  readonly #errors: string[] = []

  constructor(page: Page) {
    page.on('pageerror', (error) => this.#errors.push(`uncaught: ${error.stack || error.message}`))
    page.on('console', (message) => {
      if (message.type() !== 'error' || isUnreachable(message)) return
      this.#errors.push(`${message.text()} (${message.location().url.split('?')[0]})`)
    })
  }

  expect(pattern: RegExp) {
    this.#expected.push(pattern)
  }

  /** The unexpected errors since the last call. */
  take(): string[] {
    return this.#errors
      .splice(0)
      .filter((error) => !this.#expected.some((pattern) => pattern.test(error)))
      .map((error) => `console error: ${error}`)
  }
}

/**
 * Whether a message is only about an unreachable host. Chromium logs every request that fails: while offline,
 * to a host beyond this machine, and when the application tries HTTPS first on the practice site.
 */
function isUnreachable(message: ConsoleMessage): boolean {
  const reasons = /net::ERR_(INTERNET_DISCONNECTED|NAME_NOT_RESOLVED|SSL_PROTOCOL_ERROR)/
  return message.text().startsWith('Failed to load resource') && reasons.test(message.text())
}
