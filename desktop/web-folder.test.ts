import { readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { chromium, type Page } from 'playwright-core'
import { beforeAll, expect, test } from 'vitest'
import { findBrowser } from '../scripts/browser.mjs'
import { contentOrigin } from './server/addresses.ts'
import { forDownloadedPages } from './window/introduction.ts'

const readScript = (name: string) =>
  readFileSync(fileURLToPath(new URL(`../public/${name}`, import.meta.url)), 'utf8')

const scripts = ['qx-content/web-folder.js', 'frame-script.js'].map(readScript).join('')

const home = contentOrigin('package')

/** The application, and a package with a menu beside its pages. */
const pages: Record<string, string> = {
  'http://localhost/': `<iframe name="package" sandbox="allow-downloads allow-scripts allow-same-origin"
    src="${home}/index.html"></iframe>`,
  [`${home}/index.html`]: `<iframe name="menu" src="menu/menu.html"></iframe>
    <iframe name="stage" src="one.html"></iframe>
    <iframe name="web" src="data:text/html,A page of the web"></iframe>
    <iframe name="blank"></iframe>
    <script>onmessage = ({ data, source }) => source.postMessage(data, '*')</script>`,
  [`${home}/menu/menu.html`]: '<a href="two.html" target="stage">Two</a>',
  [`${home}/menu/two.html`]: 'Two',
  [`${home}/one.html`]: 'One',
}

let page: Page

beforeAll(async () => {
  const args = ['--enable-features=DeprecateUnload:rollout_percent/100']
  const browser = await chromium.launch({ executablePath: findBrowser(), args })
  page = await browser.newPage()
  await page.addInitScript(forDownloadedPages(scripts))
  await page.route('**', (route) =>
    route.fulfill({
      contentType: 'text/html',
      body: `<!doctype html>${pages[route.request().url()] ?? ''}`,
    }),
  )
  return () => browser.close()
})

/** Shows the package as the application does, and returns the menu and the frame of that name. */
async function show(name: string) {
  await page.goto('http://localhost/')
  return { menu: page.frame('menu')!, target: page.frame(name)! }
}

test.each([
  ['stage', `parent.stage.location.href = 'two.html'`],
  ['stage', `parent.frames['stage'].location = 'two.html'`],
  ['stage', `parent.frames[1].location.replace('two.html')`],
  ['stage', `parent.stage.document.location = 'two.html'`],
  ['web', `parent.web.location.replace('two.html')`],
  ['stage', `open('two.html', 'stage')`],
  ['stage', 'document.links[0].click()'],
  [
    'stage',
    'document.links[0].onclick = (event) => event.stopPropagation(), document.links[0].click()',
  ],
  [
    'stage',
    `document.write('<a href="two.html" target="stage">'), setTimeout(() => document.links[0].click())`,
  ],
  ['stage', `parent.blank.eval("parent.stage.location.href = 'menu/two.html'")`],
  ['package', `parent.location.assign('two.html')`],
])('a page of a package navigates the frame "%s": %s', async (name, script) => {
  const { menu, target } = await show(name)
  await menu.evaluate(`void (${script})`)
  await target.waitForURL('**/menu/two.html')
})

test('the window around a page is otherwise like its own', async () => {
  const { menu } = await show('stage')
  const compare = `new Promise((resolve) => {
    onmessage = ({ data, source }) => resolve([data, source === parent])
    parent.postMessage('hello', '*')
  })`
  expect(await menu.evaluate(compare)).toEqual(['hello', true])
  const look = `(parent.score = 5, [parent.score, 'score' in parent, parent.frames === parent,
    parent.stage.document.body.textContent, parent.getComputedStyle(document.body).display,
    Object.defineProperty(parent, 'tries', { value: 2, configurable: true }).tries])`
  expect(await menu.evaluate(look)).toEqual([5, true, true, 'One', 'block', 2])
})

test('a page lets the learner save what its script has made', async () => {
  const { menu } = await show('stage')
  const download = page.waitForEvent('download')
  await menu.evaluate(`{
    const href = URL.createObjectURL(new Blob(['Notes']))
    document.body.append(Object.assign(document.links[0], { href, download: 'notes.txt' }))
    document.links[0].click()
  }`)
  expect((await download).suggestedFilename()).toBe('notes.txt')
})

const rewrite = `document.write('Rewritten')`

test.each(['', rewrite])('a page can save while it unloads %s', async (first) => {
  const { menu, target } = await show('stage')
  await target.evaluate(first)
  // Chromium refuses listeners for "unload", so the page's own script has to call them.
  await target.evaluate(`{
    const note = ({ type }) => (parent.seen = [...(parent.seen ?? []), type])
    for (const type of ['unload', 'pagehide']) addEventListener(type, note)
    document.body.setAttribute('onunload', 'parent.seen.push("inline")')
    location.href = 'menu/two.html'
  }`)
  await target.waitForURL('**/two.html')
  expect(await menu.evaluate('parent.seen')).toEqual(['pagehide', 'inline', 'unload'])
})
