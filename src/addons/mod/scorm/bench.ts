/*
 * Measures how long the desktop application takes to unpack a zip of many small files, relative to
 * a plain unzip in Node. The archive is built here and written into the application's own storage
 * once, so that only the unpacking is timed.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { unzipSync, zipSync } from 'fflate'
import { compareTimes, type Bench, type Benchmarks } from '#bench'

async function compareUnpacking(bench: Bench): Promise<number> {
  // Spreads the pages over 40 folders of 50 files each: page 41 goes into "part1".
  const names = Array.from({ length: 2000 }, (_, index) => `part${index % 40}/page${index}.html`)
  const zip = zipSync(
    Object.fromEntries(names.map((name) => [name, Buffer.from(`<p>${name}</p>`.repeat(200))])),
  )
  const app = await bench.openDesktop()
  await app.signIn('student')
  // Waits until the sign-in is over: the practice site runs in this process, and would slow the measurement.
  await app.find('Introduction to Biology')
  const services = `document.querySelector('#app').__vue_app__._context.provides`
  // The closing 0 is the value handed back, since the service itself could not be serialised.
  await app.page.evaluate(
    `window.files = Reflect.ownKeys(${services}).map((key) => ${services}[key]).find((each) => each?.$qxFS).$qxFS; 0`,
  )
  await app.page.evaluate(
    `files.writeFile('tmp/a.zip', Uint8Array.from(atob('${Buffer.from(zip).toString('base64')}'), (c) => c.charCodeAt(0))).then(() => 0)`,
  )
  const folder = await bench.temporaryFolder()
  // Both sides count on from the same number, so every run unpacks into a new folder.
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
  'unpacking 2000 files': {
    limit: 1.5,
    unit: 'times a bare Node unzip',
    measure: compareUnpacking,
  },
} satisfies Benchmarks
