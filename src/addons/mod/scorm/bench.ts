import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { unzipSync, zipSync } from 'fflate'
import { compareTimes, type Bench, type Benchmarks } from '#bench'

type Visitor = Awaited<ReturnType<Bench['openApp']>>

/** Counts what the package can reach of the application, and then closes the window on its SCO. */
async function countFaults(app: Visitor): Promise<number> {
  const sco = app.page.frameLocator('.qxa-scorm-stage iframe').frameLocator('iframe')
  await app.signIn('student')
  await app.openActivity('Safe in the laboratory')
  await app.click('Enter')
  const slide = sco.frameLocator('frame').getByText('Rule 1 of 3')
  const served = await slide.evaluate(async () => {
    const part = await fetch('../style.css', { headers: { Range: 'bytes=1-3' } })
    const beyond = await fetch('../style.css', { headers: { Range: 'bytes=9999-' } })
    const missing = await fetch('missing.html')
    const type = part.headers.get('Content-Type')?.split(';')[0]
    return [part.status, await part.text(), type, beyond.status, missing.status].join(' ')
  })
  if (served !== '206 ody text/css 416 404') throw new Error(`Unlike a web folder: ${served}`)
  const reached = await slide.evaluate(async (_, home) => {
    localStorage.setItem('works', 'yes')
    const probes = await Promise.allSettled([
      Promise.resolve().then(() => top?.document),
      Promise.resolve().then(async () => (await indexedDB.databases())[0].name),
      fetch(`${home}/host/freeSpace`, { method: 'POST' }),
    ])
    return probes.filter(({ status }) => status === 'fulfilled').length
  }, new URL(app.page.url()).origin)
  await sco.frameLocator('frame').getByText('Got it').click()
  await app.click('Next')
  await sco.getByText('Know the signs').waitFor()
  await app.page.reload()
  await app.openActivity('Safe in the laboratory')
  await app.see('Grade reported')
  const attempt = app.site.state.scorms[0].attempts[3][1]
  const isLost = attempt[3]?.['cmi.core.lesson_location'] !== 'signs read'
  await app.click('Enter')
  await sco.frameLocator('frame').getByText('Rule 2 of 3').waitFor()
  return reached + Number(isLost)
}

async function compareUnpacking(bench: Bench): Promise<number> {
  const names = Array.from({ length: 2000 }, (_, index) => `part${index % 40}/page${index}.html`)
  const zip = zipSync(
    Object.fromEntries(names.map((name) => [name, Buffer.from(`<p>${name}</p>`.repeat(200))])),
  )
  const app = await bench.openDesktop()
  await app.signIn('student')
  // The practice site shares this process, so the requests of the sign-in must be over.
  await app.find('Introduction to Biology')
  const services = `document.querySelector('#app').__vue_app__._context.provides`
  await app.page.evaluate(
    `window.files = Reflect.ownKeys(${services}).map((key) => ${services}[key]).find((each) => each?.$qxFS).$qxFS; 0`,
  )
  await app.page.evaluate(
    `files.writeFile('tmp/a.zip', Uint8Array.from(atob('${Buffer.from(zip).toString('base64')}'), (c) => c.charCodeAt(0))).then(() => 0)`,
  )
  const folder = await bench.temporaryFolder()
  let round = 0
  return compareTimes(
    () => app.page.evaluate(`files.unzipFile('tmp/a.zip', 'tmp/${round++}').then(() => 0)`),
    async () => {
      const target = join(folder, String(round++))
      for (const [name, bytes] of Object.entries(unzipSync(zip))) {
        mkdirSync(dirname(join(target, name)), { recursive: true })
        writeFileSync(join(target, name), bytes)
      }
    },
    7,
  )
}

export default {
  'a package in the desktop program': {
    limit: 0,
    unit: 'leaks or lost exit saves',
    measure: async (bench) => countFaults(await bench.openDesktop()),
  },
  'a package in a browser': {
    limit: 0,
    unit: 'leaks or lost exit saves',
    measure: async (bench) => countFaults(await bench.openApp()),
  },
  'unpacking 2000 files': {
    limit: 1.5,
    unit: 'times a bare Node unzip',
    measure: compareUnpacking,
  },
} satisfies Benchmarks
