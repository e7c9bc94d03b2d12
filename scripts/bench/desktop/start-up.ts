import { execFile } from 'node:child_process'
import { cp, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { root } from '../../setup.mjs'
import { compareFigures, type Bench } from '../index.ts'

/** A card of the dashboard. */
const course = 'body:has(nav.menu) .ion-page article h2'

/** From the program's start to a signed-in user's courses, against an empty page. */
export async function compareStartUp(bench: Bench): Promise<number> {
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
    () => timeStart(application, course),
    () => timeStart(empty, 'h1'),
  )
}

/** Milliseconds from the start of a new process, as with `npm start`, until an element is shown. */
async function timeStart(pageFolder: string, selector: string): Promise<number> {
  const args = ['--import', 'tsx', 'scripts/bench/desktop/start-once.ts', pageFolder, selector]
  const started = Date.now()
  const { stdout } = await promisify(execFile)(process.execPath, args, { cwd: root })
  return Number(stdout) - started
}
