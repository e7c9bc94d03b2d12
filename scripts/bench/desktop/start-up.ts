import { execFile } from 'node:child_process'
import { cp, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { root } from '../../setup.mjs'
import { compareFigures, type Bench } from '../index.ts'

/** A card of the dashboard. */
const course = 'body:has(nav.menu) .ion-page article h2'

/** What the time is taken from: the program's process, or the browser that it launches. */
type Start = 'program' | 'browser'

/** From the start to a signed-in user's courses, against an empty page. */
export async function compareStartUp(bench: Bench, start: Start): Promise<number> {
  const application = await bench.pages.folder('index.html')
  const empty = await bench.temporaryFolder()
  await writeFile(join(empty, 'index.html'), '<!doctype html><h1>Empty</h1>')
  for (const name of ['frame-script.js', 'qx-content']) {
    await cp(join(application, name), join(empty, name), { recursive: true })
  }

  const app = await bench.openDesktop()
  await app.signIn()
  await app.page.locator(course).first().waitFor()
  await bench.closeDesktop()

  return compareFigures(
    () => timeStart(start, application, course),
    () => timeStart(start, empty, 'h1'),
  )
}

/** Milliseconds from the start of a new process, as with `npm start`, until an element is shown. */
async function timeStart(start: Start, pageFolder: string, selector: string): Promise<number> {
  const args = ['--import', 'tsx', 'scripts/bench/desktop/start-once.ts', pageFolder, selector]
  const program = Date.now()
  const { stdout } = await promisify(execFile)(process.execPath, args, { cwd: root })
  const { browser, shown } = JSON.parse(stdout)
  return shown - { program, browser }[start]
}
