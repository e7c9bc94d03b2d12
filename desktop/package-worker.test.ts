import { readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { chromium, type Browser } from 'playwright-core'
import { beforeAll, expect, test } from 'vitest'
import { findBrowser } from '../scripts/browser.mjs'
import { serve } from './testing/serve.ts'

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
  browser = await chromium.launch({ executablePath: findBrowser() })
  return () => browser.close()
})

const link = '<a href="https://a.org/b">Web</a>'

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
])('in a plain browser the application opens the links of a package’s %s', async (...file) => {
  const shown = wrapper([['index.html', 'text/html', `<object data="${file[0]}"></object>`], file])
  const { port } = new URL(
    await serve(({ url = '' }, response) => {
      const isScript = /(worker|web-folder|frame-script)\.js$/.test(url)
      response.setHeader('Content-Type', url.endsWith('.js') ? 'text/javascript' : 'text/html')
      response.end(isScript ? readScript(url) : url.endsWith('.html') ? shown : '')
    }),
  )
  const page = await browser.newPage()
  await page.goto(`http://package.localhost:${port}/qx-content/scorm.html`)
  await page.waitForFunction(`frames[0]?.[0]?.document.querySelector('a')`)
  await page.evaluate(`frames[0][0].document.querySelector('a').dispatchEvent(
    new MouseEvent('click', { bubbles: true, cancelable: true }))`)
  expect(await page.evaluate('requests')).toEqual({ qxFrame: { link: 'https://a.org/b' } })
})
