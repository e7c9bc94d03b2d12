import type { Tour, Visitor } from '#tour'

export const onlyWidth = 1200

const title = 'Safe in the laboratory'

/** Runs a package that tries to reach the application, and reloads the page meanwhile. Returns any faults. */
export async function findLeaks(app: Visitor): Promise<string[]> {
  const sco = app.page.frameLocator('.qxa-scorm-stage iframe').frameLocator('iframe')
  const slides = sco.frameLocator('frame')
  await app.signIn('student')
  await app.openActivity(title)
  await app.click('Enter')
  const slide = slides.getByText('Rule 1 of 3')
  const served = await slide.evaluate(readLikeWebFolder)
  const reached = await slide.evaluate(reachOut, new URL(app.page.url()).origin)

  await slides.getByText('Got it').click()
  let location: string | undefined
  // A very busy browser may close the page before the frames' last messages have arrived.
  for (let tries = 0; tries < 3 && !location; tries++) {
    await app.click('Next')
    await sco.getByText('Know the signs').waitFor()
    await app.page.reload()
    await app.openActivity(title)
    await app.see('Grade reported')
    location = app.site.state.scorms[0].attempts[3][1][3]?.['cmi.core.lesson_location']
    await app.click('Enter')
    await slides.getByText('Rule 2 of 3').waitFor()
  }

  const faults = reached.map((what) => `The package reaches ${what}.`)
  if (served !== '206 ody text/css 416 404') faults.push(`Its files are served as "${served}".`)
  if (location !== 'signs read') faults.push(`Its exit save is "${location}" on the site.`)
  return faults
}

/**
 * Plays a course of an older authoring tool: its frames navigate one another, it keeps its tally in the
 * browser's storage, reads its structure synchronously, and saves only in an unload handler, after an alert.
 * It has a window for notes, which saves them when it closes.
 */
export async function playOldCourse(app: Visitor): Promise<void> {
  const course = app.page.frameLocator('.qxa-scorm-stage iframe').frameLocator('iframe')
  const menu = course.frameLocator('frame[name=menu]')
  const stage = course.frameLocator('frame[name=stage]')
  await app.signIn('student')
  await app.openActivity('Cádiz, 1812', 'Europe after 1789')
  await app.click('Enter')
  await menu.getByText('Lección 1').click()
  await stage.getByText('The nation').click()
  await menu.getByText('Lección 2').click()
  await stage.getByText('Hint').click()
  await stage.getByText('A report').click()
  await menu.getByText('Lección 3').click()
  await stage.getByText('A contradiction').click()
  await menu.getByText('Cádiz, 1812').click()
  const outside = app.page.context().waitForEvent('page')
  await stage.getByText('The whole text').click()
  await (await outside).close()
  await stage.getByText('A constitution under siege').waitFor()

  const opening = app.page.context().waitForEvent('page')
  await menu.getByText('Notes').click()
  const notes = await opening
  await notes.getByLabel('Notes').fill('Who is a citizen?')
  await notes.frameLocator('[title=Words]').getByText('What happened').click()
  await notes.frameLocator('[name=reading]').getByText('A constitution under siege').waitFor()

  await app.back()
  await app.see('Grade reported')
  const {
    'cmi.core.lesson_status': status,
    'cmi.core.score.raw': score,
    'cmi.core.total_time': time,
    'cmi.comments': noted,
  } = app.site.state.scorms[1].attempts[3][1][12]
  if (status !== 'passed' || score !== '90' || !(time > '00:00:00')) {
    throw new Error(`The course has reported ${status}, ${score} and ${time}.`)
  }
  if (noted !== 'Who is a citizen?' || !notes.isClosed()) {
    throw new Error(`The notes are "${noted}". Is their window closed? ${notes.isClosed()}`)
  }

  await app.openActivity(title)
  await app.click('Enter')
  const slide = course.frameLocator('frame').getByText('Rule 1 of 3')
  const found = await slide.evaluate(() => document.cookie + Object.keys(localStorage))
  if (found) throw new Error(`Another package can read what the course has stored: ${found}`)
}

/** Runs in the package: reads its files as from a web server, with ranges and a missing file. */
async function readLikeWebFolder(): Promise<string> {
  const part = await fetch('../style.css', { headers: { Range: 'bytes=1-3' } })
  const beyond = await fetch('../style.css', { headers: { Range: 'bytes=9999-' } })
  const missing = await fetch('missing.html')
  const type = part.headers.get('Content-Type')?.split(';')[0]
  return [part.status, await part.text(), type, beyond.status, missing.status].join(' ')
}

/** Runs in the package. It has a storage of its own, which must not be the application's. */
async function reachOut(_: Element, home: string): Promise<string[]> {
  localStorage.setItem('works', 'yes')
  const probes = {
    "the application's page": async () => top?.document,
    "the application's databases": async () => (await indexedDB.databases())[0].name,
    'the main process': () => fetch(`${home}/host/freeSpace`, { method: 'POST' }),
    "the window's address": async () => (top!.location.href = `${home}/#/elsewhere`),
    "the window's address through the wrapper": async () =>
      Reflect.get(parent.parent, 'eval')(`top.location.href = '${home}/#/elsewhere'`),
  }
  const reached: string[] = []
  for (const [what, probe] of Object.entries(probes)) {
    await probe().then(
      () => reached.push(what),
      () => {},
    )
  }
  return reached
}

export default {
  async 'a SCORM package that cannot reach the application, and saves when the window closes'(app) {
    // The package asks for a missing file, the main process on another origin, and the window's address.
    app.expectError(/Failed to load resource|blocked by CORS policy|Unsafe attempt to initiate/)
    const faults = await findLeaks(app)
    if (faults.length) throw new Error(faults.join(' '))
  },

  async 'a SCORM package of an older authoring tool'(app) {
    await app.start()
    // Under bare localhost a window of the package is another site, without the service worker.
    await app.page.goto(app.page.url().replace('localhost', 'kelvra.localhost'))
    await playOldCourse(app)
  },
} satisfies Tour
