/*
 * Runs two SCORM walks in the desktop program instead of a plain browser. `openDesktop` starts the
 * program and a practice server for each test and wraps them in a `Visitor`, which the shared
 * walks then drive. Whatever it starts is registered for clean-up straight away, so a failure
 * halfway leaves nothing behind.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeAll, expect, onTestFinished, test } from 'vitest'
import { startHeadless, useHomeFolder } from '../desktop/testing/program.ts'
import { PracticeServer } from '../practice-site/http/server.ts'
import { ensureBuild, pageFolder } from '../scripts/build.mjs'
import { findLeaks, playOldCourse } from '../src/addons/mod/scorm/frame/tour.ts'
import { preparePages, windowHeight } from './browser.ts'
import { Inspector } from './inspector.ts'
import { BuiltPages } from './pages.ts'
import { Visitor } from './visitor.ts'

// The tour itself visits a plain browser. These are the walks in which the desktop program differs.

const width = 1200

beforeAll(ensureBuild)

async function openDesktop(switches?: string[]): Promise<Visitor> {
  const home = await mkdtemp(join(tmpdir(), 'kelvra-tour-'))
  // Vitest runs these hooks in reverse order, so the server and the program close before their
  // folder is deleted. The retries allow for files that are still busy for a moment.
  onTestFinished(() => rm(home, { recursive: true, force: true, maxRetries: 5 }))
  // The call itself takes effect now, before the program starts. What it returns is the clean-up.
  onTestFinished(useHomeFolder(home))
  const program = await startHeadless({ pageFolder }, preparePages, switches)
  if (!program) throw new Error('The desktop program runs already.')
  onTestFinished(program.close)
  const { page } = program
  await page.setViewportSize({ width, height: windowHeight })
  // Loads the page again: the first document began to load before the visitor's init scripts were added.
  await page.reload()
  const server = new PracticeServer()
  await server.start()
  onTestFinished(() => server.close())
  // Writes into the home folder, so its files disappear with it when the test ends.
  const inspector = new Inspector(page, width, { folder: home, atEveryStop: false })
  return new Visitor(inspector, new BuiltPages(), server)
}

test('a SCORM package reaches neither the application nor the main process', async () => {
  expect(await findLeaks(await openDesktop())).toEqual([])
})

// The switch applies Chromium's unload deprecation to all pages, so the package has to finish
// without that event.
test('an older SCORM package plays to its end, also without the unload event', async () => {
  await playOldCourse(await openDesktop(['--enable-features=DeprecateUnload:rollout_percent/100']))
})
