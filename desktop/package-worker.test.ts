/*
 * Runs the package's worker and scripts in a real Chromium, with a small page in the role of the
 * application. `show` serves that page together with the real scripts; the page registers the
 * worker, answers its requests for files from a map, and frames the package once the worker has
 * taken control. The tests then click links inside the frames and look at what arrives: a message
 * to the application or a download.
 */
import { readFileSync } from 'node:fs'
import { text } from 'node:stream/consumers'
import { fileURLToPath } from 'node:url'
import { chromium, type Browser } from 'playwright-core'
import { beforeAll, expect, test } from 'vitest'
import { findBrowser } from '../scripts/browser.mjs'
import { serve } from './testing/serve.ts'

/**
 * The name is a URL path with its leading slash, so `/qx-content/worker.js` is read from
 * `../public/qx-content/worker.js`.
 */
const readScript = (name: string) =>
  readFileSync(fileURLToPath(new URL(`../public${name}`, import.meta.url)), 'utf8')

/** A page that answers the package's requests for files, as the application does. */
const wrapper = (files: [name: string, type: string, markup: string][]) => `<!doctype html><script>
  const files = new Map(${JSON.stringify(files)}.map(([name, type, markup]) =>
    [name, new Blob([markup], { type })]))
  const requests = new Promise((resolve) => addEventListener('message', ({ data }) => resolve(data)))
  navigator.serviceWorker.onmessage = ({ data, ports }) => ports[0].postMessage(files.get(data))
  navigator.serviceWorker.oncontrollerchange = () => {
    document.body.innerHTML = '<iframe src="files/index.html"></iframe>'
  }
  navigator.serviceWorker.register('worker.js')
</script><body>`

let browser: Browser

beforeAll(async () => {
  // The tests share one browser. Vitest runs the function returned here after the last of them.
  browser = await chromium.launch({ executablePath: findBrowser() })
  return () => browser.close()
})

/** Shows a page of a package in a plain browser. */
async function show(...files: [name: string, type: string, markup: string][]) {
  const { port } = new URL(
    await serve(({ url = '' }, response) => {
      // Matches the end of the URL, and the scripts must be tested before the general `.html`
      // case, or `pdf.html` would be answered with the wrapper.
      const isOwn = /(worker|web-folder|frame-script)\.js$|pdf\.html$/.test(url)
      response.setHeader('Content-Type', url.endsWith('.js') ? 'text/javascript' : 'text/html')
      // Package files do not come from here: a request for one that bypassed the worker would get
      // the wrapper or an empty body, and the test would fail.
      response.end(isOwn ? readScript(url) : url.endsWith('.html') ? wrapper(files) : '')
    }),
  )
  const page = await browser.newPage()
  // Service workers need a secure context, which Chromium grants to names under `localhost` even
  // over plain HTTP.
  await page.goto(`http://package.localhost:${port}/qx-content/scorm.html`)
  return page
}

const link = '<a href="https://a.org/b">Web</a>'
/**
 * What the application should be told about a click on `link`; the default for rows without a
 * request of their own.
 */
const web = { link: 'https://a.org/b' }

// The markup has comments before the root element and a `>` within a comment or an attribute
// value, where a plain search for the end of a tag would stop too early. In the SVG the address is
// in `xlink:href`.
test.each([
  ['a.html', 'text/html', `<!-- A --><!doctype html>${link}`],
  [
    'a.xhtml',
    'application/xhtml+xml',
    `<?xml version="1.0"?><html xmlns="http://www.w3.org/1999/xhtml" title="a > b"><body>${link}</body></html>`,
  ],
  [
    'a.svg',
    'image/svg+xml',
    `<?xml version="1.0"?><!-- > --><svg xmlns="http://www.w3.org/2000/svg"
      xmlns:xlink="http://www.w3.org/1999/xlink">${link.replace('href', 'xlink:href')}</svg>`,
  ],
  ['a.pdf', 'application/pdf', '%PDF', { file: 'a.pdf', rest: '', target: '_blank' }],
])(
  'in a plain browser the application opens what a package’s %s links',
  async (name, type, markup, request: object = web) => {
    const page = await show(
      ['index.html', 'text/html', `<object data="${name}"></object>`],
      [name, type, markup],
    )
    // `frames[0]` is the package's page and `frames[0][0]` the document in its `object`. Both
    // appear late, hence the optional chaining. A link is expected for the PDF too, though its own
    // content has none.
    await page.waitForFunction(`frames[0]?.[0]?.document.querySelector('a')`)
    await page.evaluate(`frames[0][0].document.querySelector('a').dispatchEvent(
    new MouseEvent('click', { bubbles: true, cancelable: true }))`)
    // `requests` is a promise in the page, which `evaluate` awaits. It keeps the first message
    // only.
    expect(await page.evaluate('requests')).toEqual({ qxFrame: request })
  },
)

test('in a plain browser a link saves a file of a package, also one that is not in the page', async () => {
  const page = await show(['index.html', 'text/html', 'Notes'], ['a.txt', 'text/plain', 'Notes'])
  await page.waitForFunction(`frames[0]?.document.body?.textContent === 'Notes'`)
  // Listens before the click and without `await`; otherwise the event could pass unnoticed, or the
  // test would wait for a click that never comes.
  const download = page.waitForEvent('download')
  // The link is not added to the document, so a script that looks only at links in the page would
  // miss it. `Object.assign` returns the link, which is then clicked.
  await page.evaluate(`{
    const link = frames[0].document.createElement('a')
    Object.assign(link, { href: 'a.txt', download: 'notes.txt' }).click()
  }`)
  expect((await download).suggestedFilename()).toBe('notes.txt')
  expect(await text(await (await download).createReadStream())).toBe('Notes')
})
