import { setTimeout as delay } from 'node:timers/promises'
import type { FrameLocator, Locator, Page } from 'playwright-core'
import type { SiteKind } from '../practice-site/content/index.ts'
import { password } from '../practice-site/content/people.ts'
import type { PracticeServer } from '../practice-site/http/server.ts'
import type { PracticeSite } from '../practice-site/site.ts'
import { waitLimit } from '../src/testing/limits.ts'
import { unlessReloading } from './idle.ts'
import { awaitPrecache, pickReachable } from './in-page.ts'
import type { Inspector, StopOptions } from './inspector.ts'
import { Keyboard } from './keyboard.ts'
import type { Translate } from './languages.ts'
import type { BuiltPages, Entry } from './pages.ts'

/**
 * A string is an element's whole text or label, in English whatever the language of the walk is; a
 * regular expression may match a part.
 */
type Name = string | RegExp

/** Milliseconds for which an action lets the page come to rest before it goes ahead anyway. */
const idleTimeout = 5000

/** Milliseconds within which the service worker has to have stored the whole build. */
const precacheTimeout = 300_000

/** The user of one walk. Every action waits for its target, at either window width. */
export class Visitor {
  /** Playwright's page, for whatever the methods here cannot do. */
  readonly page: Page
  /** This walk's own site: change its `state`, push to its `faults`, read its `requests`. */
  readonly site: PracticeSite
  /** Whether the menu and the detail pane of a split view stand beside the screen. */
  readonly isWide: boolean

  constructor(
    private readonly inspector: Inspector,
    private readonly pages: BuiltPages,
    /** Opens further sites. */
    readonly server: PracticeServer,
    private readonly translate: Translate = (text) => [text],
    kind?: SiteKind,
  ) {
    this.page = inspector.page
    this.site = server.open('oakfield', kind)
    this.isWide = inspector.width >= 1080
  }

  get keyboard(): Keyboard {
    return new Keyboard(this.page)
  }

  /** The page of a downloaded package, which is in a wrapper page. */
  get packagePage(): FrameLocator {
    return this.page.frameLocator('.qx-frame iframe').frameLocator('[title]')
  }

  /** Waits until the screen is at rest, checks it, and saves `<name>-<width>.png`. */
  stop(name: string, options?: StopOptions): Promise<void> {
    return this.inspector.inspect(name, options)
  }

  /** Starts the application, or starts it again with what it has stored. */
  async start(entry: Entry = 'index.html'): Promise<void> {
    await this.page.goto(await this.pages.url(entry))
  }

  /** Starts the application if need be, and signs in from the address screen. */
  async signIn(username = 'student', site = this.site): Promise<void> {
    if (this.page.url() === 'about:blank') await this.start()
    await this.fill('Site address', site.url)
    await this.press('Enter')
    await this.fill('Username', username)
    await this.fill('Password', password)
    await this.press('Enter')
    await this.page.waitForURL((url) => !url.hash.startsWith('#/qx_login/cred'))
  }

  /** Goes back to a screen with the menu button, and chooses the first of these entries that the menu has. */
  async menu(...entries: Name[]): Promise<void> {
    await this.showMenu()
    const menu = this.page.locator('nav.menu')
    await this.#anyOf(entries, (name) => menu.getByText(name, { exact: true }))
      .first()
      .click()
  }

  /** Opens the drawer; in a wide window the menu is always there. */
  async showMenu(): Promise<void> {
    await this.#rest()
    while (!this.isWide && !(await this.page.locator('nav.menu').isVisible())) {
      await (await this.#waitFor(this.#named('Toggle menu', 'Back'), 'Back')).click()
      await this.#rest()
    }
  }

  async openCourse(course: Name = 'Introduction to Biology'): Promise<void> {
    await this.menu('Dashboard', 'My courses')
    await this.click(course)
  }

  /** Chooses from the options on a course's card, such as "Grades". */
  async openCourseOption(option: Name, course: Name = 'Introduction to Biology'): Promise<void> {
    await this.menu('Dashboard', 'My courses')
    await this.find(course)
    const card = this.page.getByRole('article').filter({ hasText: course, visible: true })
    await card.getByLabel('Course options').first().click()
    await this.click(option)
  }

  async openActivity(activity: Name, course?: Name): Promise<void> {
    await this.openCourse(course)
    await this.#rest()
    if (!(await this.#match(this.#named(activity)))) await this.click('All sections')
    await this.click(activity)
  }

  /** Clicks each in turn: `click('Delete', 'OK')`. */
  async click(...names: Name[]): Promise<void> {
    for (const name of names) await (await this.find(name)).click()
  }

  /** Replaces the text of the field with this label or placeholder. */
  async fill(label: Name, text: string): Promise<void> {
    await (await this.#field(label)).fill(text)
  }

  /** Chooses an option of a `<select>`. */
  async select(label: Name, option: string): Promise<void> {
    await (await this.#field(label)).selectOption({ label: option })
  }

  /** Picks a file in the open picker sheet, which "Add file" and the upload buttons open. */
  async pickFile(name: string, content: string | Buffer = name, mimeType = ''): Promise<void> {
    const [chooser] = await Promise.all([this.page.waitForEvent('filechooser'), this.click('File')])
    await chooser.setFiles({ name, mimeType, buffer: Buffer.from(content) })
  }

  press(key: string): Promise<void> {
    return this.page.keyboard.press(key)
  }

  back(): Promise<void> {
    return this.click('Back')
  }

  /** Returns from an item of a split view to its list, which a wide window shows anyway. */
  async backToList(): Promise<void> {
    if (!this.isWide) await this.back()
  }

  /** Waits for a text on the visible screen; a part of the text is enough. */
  async see(text: Name): Promise<void> {
    const found = this.#anyOf([text], (name) =>
      this.page.getByText(name).or(this.page.getByLabel(name)),
    )
    await this.#waitFor(found, text)
  }

  /** Milliseconds from a click until a text is on the screen. It does not wait for the page to come to rest. */
  async time(name: Name, text: Name): Promise<number> {
    const target = await this.#waitFor(this.#named(name), name)
    const start = performance.now()
    await target.click()
    await this.see(text)
    return performance.now() - start
  }

  /** The element with this text or label on the visible screen, or in the dialog that covers it. */
  async find(name: Name): Promise<Locator> {
    await this.#rest()
    return this.#waitFor(this.#named(name), name)
  }

  async goOffline(): Promise<void> {
    await this.#rest()
    // Screens load lazily; offline they come from the service worker's cache.
    const isCached = await this.page.evaluate(awaitPrecache, precacheTimeout)
    if (!isCached) throw new Error('The service worker did not take control of the page.')
    await this.page.context().setOffline(true)
  }

  goOnline(): Promise<void> {
    return this.page.context().setOffline(false)
  }

  /** Allows a console error that the walk provokes on purpose, such as that of a 404. */
  expectError(pattern: RegExp) {
    this.inspector.errors.expect(pattern)
  }

  #anyOf(names: Name[], locate: (name: Name) => Locator): Locator {
    return names
      .flatMap((name): Name[] => (typeof name === 'string' ? this.translate(name) : [name]))
      .map(locate)
      .reduce((found, other) => found.or(other))
  }

  #named(...names: Name[]): Locator {
    const exact = { exact: true }
    return this.#anyOf(names, (name) => {
      const named = this.page.getByText(name, exact).or(this.page.getByLabel(name, exact))
      // A row's title is a text node beside its details, which only the `text=` selector matches.
      return typeof name === 'string'
        ? named.or(this.page.locator(`text=${JSON.stringify(name)}`))
        : named
    })
  }

  async #field(label: Name): Promise<Locator> {
    const exact = { exact: true }
    const fields = this.#anyOf([label], (label) =>
      this.page
        .getByLabel(label, exact)
        .or(this.page.getByPlaceholder(label, exact))
        // The label of a required field ends in its mark.
        .or(this.page.getByLabel(`${label} *`, exact))
        .or(this.page.getByRole('textbox', { name: label, exact: true })),
    ).and(this.page.locator('input, textarea, select, [contenteditable]'))
    await this.#rest()
    return this.#waitFor(fields, label)
  }

  async #waitFor(candidates: Locator, name: Name): Promise<Locator> {
    const deadline = Date.now() + waitLimit
    while (Date.now() < deadline) {
      const match = await this.#match(candidates)
      if (match) return match
      await delay(50)
    }
    throw new Error(`Nothing on the screen is called "${name}".`)
  }

  async #match(candidates: Locator): Promise<Locator | undefined> {
    const index = await candidates.evaluateAll(pickReachable).catch(unlessReloading)
    return typeof index === 'number' && index >= 0 ? candidates.nth(index) : undefined
  }

  async #rest(): Promise<void> {
    await this.inspector.idle.wait(idleTimeout)
  }
}
