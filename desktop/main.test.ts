import { mkdirSync, statSync } from 'node:fs'
import type { AddressInfo } from 'node:net'
import { mkdtemp, readFile, readdir, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { chromium, type BrowserContext } from 'playwright-core'
import { build } from 'vite'
import { beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { findBrowser } from '../scripts/browser.mjs'
import { ensureBuild, pageFolder } from '../scripts/build.mjs'
import { pageOrigin } from './server/addresses.ts'
import { startProgram } from './main.ts'
import { servePage } from './server/page-server.ts'
import { serve } from './testing/serve.ts'
import { temporaryFolder } from './testing/temporary-folder.ts'

// Browsers start and pages are built.
vi.setConfig({ testTimeout: 60_000, hookTimeout: 60_000 })

/** A page with nothing but the way to the main process, as `files`, `host` and `http`. */
let barePage: string

beforeAll(async () => {
  barePage = await mkdtemp(join(tmpdir(), 'qx-page-'))
  const source = fileURLToPath(new URL('../src/', import.meta.url))
  await build({
    configFile: false,
    logLevel: 'error',
    resolve: { alias: { '@': source } },
    build: {
      outDir: barePage,
      lib: { entry: `${source}testing/host-page.ts`, formats: ['es'], fileName: () => 'page.js' },
    },
  })
  const html = '<!doctype html><link rel="icon" href="data:,"><script type="module" src="page.js">'
  await writeFile(join(barePage, 'index.html'), `${html}</script>`)
  return () => rm(barePage, { recursive: true })
})

/** A user who has never started the program. */
async function newUser(): Promise<string> {
  const home = await temporaryFolder()
  mkdirSync(`${home}Documents`)
  for (const name of ['HOME', 'USERPROFILE', 'LOCALAPPDATA']) vi.stubEnv(name, home)
  for (const name of ['XDG_DATA_HOME', 'XDG_CONFIG_HOME']) vi.stubEnv(name, '')
  onTestFinished(() => void vi.unstubAllEnvs())
  return home
}

/** The real program in the real browser, without a display. */
async function start(folder: string, args: string[] = []) {
  const complaints: string[] = []
  let context!: BrowserContext
  const launch = chromium.launchPersistentContext.bind(chromium)
  const spy = vi.spyOn(chromium, 'launchPersistentContext').mockImplementation(async (...input) => {
    context = await launch(...input)
    context.on('weberror', (error) => complaints.push(String(error.error())))
    context.on('console', (message) => {
      if (['error', 'warning'].includes(message.type())) complaints.push(message.text())
    })
    return context
  })
  const browser = findBrowser()!
  const starter = { command: ['kelvra'], icon: '' }
  const program = await startProgram({
    pageFolder: folder,
    browser,
    isHeadless: true,
    args,
    ...starter,
  }).finally(() => spy.mockRestore())
  if (!program) return undefined

  const close = async () => {
    await program.close()
    await program.closed
  }
  onTestFinished(close)
  const page = context.pages()[0]
  await page.waitForLoadState()
  const run = <T = unknown>(script: string) => page.evaluate<T>(script)
  return { context, page, run, complaints, close }
}

async function startRunning(folder: string) {
  const program = await start(folder)
  if (!program) throw new Error('Another instance runs.')
  return program
}

test('the application opens without complaints and keeps its data over a restart', async () => {
  ensureBuild()
  await newUser()
  const first = await startRunning(pageFolder)
  await first.page.getByRole('textbox').first().waitFor()
  expect(first.complaints).toEqual([])
  const databases = 'indexedDB.databases().then((list) => list.map(({ name }) => name))'
  expect(await first.run(databases)).toContain('VariruZududa')
  await first.run(`new Promise((resolve) => {
    const opening = indexedDB.open('kept')
    opening.onsuccess = () => resolve()
  })`)
  await first.close()

  const second = await startRunning(pageFolder)
  expect(await second.run(databases)).toContain('kept')
})

test('a start that fails stands in no later one’s way', async () => {
  await newUser()
  const noPage = await temporaryFolder()
  await expect(start(noPage)).rejects.toThrow('frame-script.js')
  await startRunning(barePage)
})

test('the page reads, writes and asks sites through the main process', async () => {
  await newUser()
  const site = await serve((request, answer) => {
    if (request.url === '/slow') return answer.writeHead(200).flushHeaders()
    answer.setHeader('Content-Type', 'text/plain; charset=iso-8859-1')
    answer.end(Buffer.from([0xfc, 0x0a, 0x00, 0xff]))
  })
  const { run, complaints } = await startRunning(barePage)

  const bytes = `host.call('writeFile', { path: 'a/b.bin' }, { body: new Uint8Array([10, 0, 255, 10]) })
    .then(() => host.call('readFile', { path: 'a/b.bin', start: 1 }))
    .then(({ body, size }) => [size, ...new Uint8Array(body)])`
  expect(await run(bytes)).toEqual([4, 0, 255, 10])
  expect(await run(`host.callSync('stat', 'a/b.bin').size`)).toBe(4)
  const missing = `host.call('stat', 'none').catch(({ code }) => code)`
  expect(await run(missing)).toBe('ENOENT')
  // As many files as a large course has.
  const many = `Promise.all(Array.from({ length: 2000 }, () => host.call('stat', 'a')))
    .then(({ length }) => length)`
  expect(await run(many)).toBe(2000)

  const download = `(async () => {
    const steps = []
    await host.call('download', { url: '${site}', path: 'c.bin' }, { onProgress: (step) => steps.push(step) })
    return [steps.at(-1).loaded, (await (await fetch('/files/c.bin')).blob()).size]
  })()`
  expect(await run(download)).toEqual([4, 4])
  const abort = `host.call('download', { url: '${site}/slow', path: 'd' }, { signal: AbortSignal.timeout(50) })
    .catch(({ code }) => code)`
  expect(await run(abort)).toBe('ABORT')

  expect(await run(`http.get('${site}').then(({ data }) => data)`)).toBe('ü\n\0ÿ')
  const blob = `http.get('${site}', { responseType: 'blob' }).then(({ data }) => data.size)`
  expect(await run(blob)).toBe(4)
  expect(await run(`http.requestSync({ url: '${site}', method: 'POST', data: {} }).status`)).toBe(
    200,
  )
  expect(await run(`http.get('http://127.0.0.1:9').catch(({ status }) => status)`)).toBe(0)
  expect(await run(`http.get('page.js').then(({ status }) => status)`)).toBe(200)
  expect(complaints).toEqual([])
})

test('a later start hands its address over, and other windows and frames get nothing', async () => {
  await newUser()
  const site = await serve((request, answer) => {
    if (request.url === '/end') answer.writeHead(302, { Location: 'variruzududa://token=1' }).end()
    else answer.setHeader('Content-Type', 'text/html').end('<title>A site</title>')
  })
  const { run, context, page: window } = await startRunning(barePage)
  // Another program that listens under the page's own name would get its cookies.
  const neighbour = `http://variruzududa.localhost:${new URL(site).port}`
  await expect(run(`fetch('${neighbour}', { mode: 'no-cors' })`)).rejects.toThrow('fetch')

  await run(`host.on('qxAppLaunched', () => { throw new Error('A faulty listener') })
    window.heard = [], host.on('qxAppLaunched', (url) => heard.push(url))
    host.on('window', ({ name, url }) => heard.push(name + ' ' + url.replace('${site}', '')))`)
  const heard = () => run<string[]>('heard.splice(0)')

  expect(await start(barePage, ['variruzududa://token=2'])).toBeUndefined()
  await vi.waitFor(async () => expect(await heard()).toEqual(['variruzududa://token=2']))

  await run(`host.call('openWindow', { id: 'w', url: '${site}/page' })`)
  await vi.waitFor(() => expect(run('heard')).resolves.toContain('loadstop /page'))
  const script = `host.call('runScript', { id: 'w', code: '[document.title, typeof qxHost, opener]' })`
  expect(await run(script)).toEqual(['A site', 'undefined', null])
  await run(`host.call('runScript', { id: 'w', code: 'void (location.href = "/end")' })`)
  await vi.waitFor(() =>
    expect(run('heard')).resolves.toContain('loadstart variruzududa://token=1'),
  )
  await run(`host.call('closeSecondaryWindows')`)
  await vi.waitFor(() =>
    expect(run('heard')).resolves.toContainEqual(expect.stringMatching(/^exit/)),
  )
  expect(context.pages()).toHaveLength(1)

  const page = `<script>parent.postMessage([typeof qxHost, location.origin], '*')</script>
    <a href="https://a.org/">Away</a>`
  const frame = `host.call('writeFile', { path: 'p/index.html' }, { body: ${JSON.stringify(page)} })
    .then(() => host.call('contentAddress', 'p'))
    .then((address) => new Promise((resolve) => {
      onmessage = ({ data }) => resolve(data)
      document.body.append(Object.assign(document.createElement('iframe'), { src: address + 'index.html' }))
    }))`
  const [secrets, origin] = await run<string[]>(frame)
  expect(secrets).toBe('undefined')
  expect(origin).not.toBe(await run('location.origin'))
  const asked = run('new Promise((resolve) => (onmessage = ({ data }) => resolve(data)))')
  await window.frameLocator('iframe').getByText('Away').click()
  expect(await asked).toEqual({ qxFrame: { link: 'https://a.org/' } })
})

test('a site cannot lead its window into a second copy of the application', async () => {
  await newUser()
  const site = await serve((_, answer) => answer.writeHead(302, { Location: pageOrigin }).end())
  const { run, context } = await startRunning(barePage)
  await run(`host.call('openWindow', { id: 'w', url: '${site}' })`)
  const [, other] = context.pages()
  const state = () => other.evaluate('[origin, document.readyState, typeof files]')
  await vi.waitFor(async () => expect(await state()).toEqual([pageOrigin, 'complete', 'undefined']))
})

test('files lie in the user’s folder and show on the page after a restart', async () => {
  const home = await newUser()
  const path = 'sites/1/Übung 100%25 #1?.svg'
  const picture = '<svg xmlns="http://www.w3.org/2000/svg" width="64" height="64" />'
  const first = await startRunning(barePage)
  const written = `files.writeFile('${path}', '${picture}').then(({ fullPath }) => fullPath)`
  const folder = `${home}Documents/com.kelvra.variruzududa/`
  expect(await first.run(written)).toBe(folder + path)
  if (process.platform !== 'win32') expect(statSync(folder).mode & 0o777).toBe(0o700)
  expect(await first.run(`files.getFile('none').catch(({ code }) => code)`)).toBe(1)
  await first.close()

  const second = await startRunning(barePage)
  const width = `(async () => {
    const image = new Image()
    image.src = (await files.getFile('${path}')).toURL()
    await image.decode()
    return image.naturalWidth
  })()`
  expect(await second.run(width)).toBe(64)
})

test('the address of a picture or a window, with the token in it, does not stay on the disk', async () => {
  const home = await newUser()
  const picture = '<svg xmlns="http://www.w3.org/2000/svg" width="64" height="64" />'
  const site = await serve((_, answer) => {
    answer.writeHead(200, { 'Content-Type': 'image/svg+xml', 'Cache-Control': 'max-age=600' })
    answer.end(picture)
  })
  const { run, close } = await startRunning(barePage)
  await run(`Object.assign(new Image(), { src: '${site}/a.svg?token=q1w2e3r4' }).decode()`)
  await run(`new Promise((resolve) => {
    host.on('window', ({ name }) => name === 'loadstop' && resolve())
    host.call('openWindow', { id: 'w', url: '${site}/b.svg?token=q1w2e3r4' })
  })`)
  await run(`host.call('closeWindow', 'w')`)
  await close()
  const entries = await readdir(home, { recursive: true, withFileTypes: true })
  const files = entries.filter((entry) => entry.isFile())
  const texts = files.map(({ parentPath, name }) => readFile(join(parentPath, name), 'latin1'))
  expect((await Promise.all(texts)).some((text) => text.includes('q1w2e3r4'))).toBe(false)
})

test('a plain browser opens the page and each of its screens without the server', async () => {
  ensureBuild()
  const server = await servePage(pageFolder, 0)
  const { port } = server.address() as AddressInfo
  const browser = await chromium.launch({ executablePath: findBrowser() })
  onTestFinished(() => browser.close())
  const page = await browser.newPage()
  // The connection breaks off in the middle of the first start.
  await page.route('**/config.json', (route) => route.abort(), { times: 1 })
  await page.goto(`http://localhost:${port}`)
  await page.getByRole('button', { name: 'Try again' }).click()
  await page.waitForFunction('!!navigator.serviceWorker.controller')

  // From here on the server takes requests, and never answers.
  server.removeAllListeners('request')
  await page.reload()
  await page.getByRole('textbox').waitFor()
  server.closeAllConnections()
  server.close()
  await page.evaluate(`location.hash = '#/qx_login/cred?siteurl=http%3A%2F%2F127.0.0.1%3A9'`)
  await page.getByRole('textbox', { name: 'Password' }).waitFor()
})
