import type { Page, Request } from 'playwright-core'
import { findActivity } from './in-page.ts'

/** Tells when a page has finished loading, drawing and animating. */
export class IdleWatcher {
  readonly #pending = new Set<Request>()

  constructor(private readonly page: Page) {
    // Media requests stay open for as long as the element buffers.
    page.on('request', (request) => {
      if (request.resourceType() !== 'media') this.#pending.add(request)
    })
    page.on('response', (response) => this.#pending.delete(response.request()))
    page.on('requestfailed', (request) => this.#pending.delete(request))
    // Requests that a reload or the removal of a frame cuts off get no final event.
    page.on('domcontentloaded', () => this.#pending.clear())
    page.on('framedetached', () => this.#pending.clear())
  }

  /** Resolves when the page is idle, or after `timeout` with what still keeps it busy. */
  async wait(timeout: number, { loading = false } = {}): Promise<string | undefined> {
    const deadline = Date.now() + timeout
    for (;;) {
      const activity = await this.#findActivity(loading)
      if (!activity || Date.now() > deadline) return activity
    }
  }

  async #findActivity(allowsLoading: boolean): Promise<string | undefined> {
    const before = [...this.#pending]
    const activity = await this.page.evaluate(findActivity, allowsLoading).catch(unlessReloading)
    const request = [...before, ...this.#pending].find(
      (request) => !allowsLoading || request.resourceType() === 'script',
    )
    return activity ?? (request && `${request.url().split('?')[0]} has not answered`)
  }
}

/** Rethrows an error, unless the page reloads, as it does when the user leaves a site with add-ons. */
export function unlessReloading(error: Error): string {
  if (!/context was destroyed|Cannot find context/.test(error.message)) throw error
  return 'the page is reloading'
}
