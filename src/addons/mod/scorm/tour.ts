/*
 * Plays a SCORM package through the app's own screens, against a simulated site whose state and
 * faults the code sets directly. Each method of the exported object is one tour and starts from
 * openIndex, after any change to the package's settings that the index has to show. What was saved
 * is judged by the site's state through expectOnSite, not by the screen. Two functions at the end
 * are handed to the browser, so they can use nothing from this module.
 */
import { isDeepStrictEqual } from 'node:util'
import { setTimeout as delay } from 'node:timers/promises'
import type { Tour, Visitor } from '#tour'

const title = 'Safe in the laboratory'
/**
 * A function, so that each SCO gets an object of its own. The suspend data counts the rules read:
 * 0 on entering, 1 after one "Got it", and 3 here for all of them.
 */
const done = () => ({ 'cmi.core.lesson_status': 'completed', 'cmi.suspend_data': '3' })

const scormOf = (app: Visitor) => app.site.state.scorms[0]
const scoOf = (app: Visitor) =>
  app.page.frameLocator('.qxa-scorm-stage iframe').frameLocator('iframe')
/**
 * The first part shows its slides in a frame inside the SCO, while the later parts are read
 * through scoOf. Locators search only when used, so they can be made before the player is open.
 */
const slidesOf = (app: Visitor) => scoOf(app).frameLocator('frame')

async function openIndex(app: Visitor) {
  await app.signIn('student')
  await app.openActivity(title)
  await app.see('Final check')
}

async function enter(app: Visitor) {
  await app.click('Enter')
  await slidesOf(app).getByText('Rule 1 of 3').waitFor()
}

/** Waits until the student's only attempt on the site holds this value. */
async function expectOnSite(app: Visitor, scoId: number, element: string, value: string) {
  // Gives one entry per attempt, so comparing with a list of one also checks the number of
  // attempts: no attempt gives [], and a second attempt gives two entries. Neither equals the
  // expected list.
  const read = () =>
    Object.values(scormOf(app).attempts[3] ?? {}).map((attempt) => attempt[scoId]?.[element])
  const deadline = Date.now() + 60_000
  while (!isDeepStrictEqual(read(), [value])) {
    if (Date.now() > deadline) {
      throw new Error(`${element} is not "${value}": ${JSON.stringify(scormOf(app).attempts)}`)
    }
    await delay(50)
  }
}

export default {
  async 'playing a SCORM package while the connection goes'(app) {
    const [sco, slides] = [scoOf(app), slidesOf(app)]
    await openIndex(app)
    await app.stop('index')
    await enter(app)
    await app.stop('player')
    await app.click('Table of contents')
    await app.stop('contents locked')
    await app.press('Escape')

    await app.goOffline()
    for (let rule = 0; rule < 3; rule++) await slides.getByText('Got it').click()
    // A double click skips no part, and leaves the focus at the button.
    await (await app.find('Next')).dblclick()
    await sco.getByText('Know the signs').waitFor()
    await app.press('Enter')
    await sco.getByText('Stay calm').waitFor()
    await app.click('Table of contents')
    await app.stop('contents')
    await app.click(/Final check/)
    await sco.getByText('Before filling it').click()
    await app.back()
    await app.see(/has offline data/)
    await app.stop('waiting')

    await app.goOnline()
    await app.back()
    await app.click(title)
    await expectOnSite(app, 5, 'cmi.core.lesson_status', 'passed')
    await expectOnSite(app, 3, 'cmi.core.lesson_location', 'signs read')
    await app.see('Start a new attempt')
    await app.stop('passed')
  },

  async 'a SCORM package that leads on by itself, and saves on the way out'(app) {
    const sco = scoOf(app)
    scormOf(app).settings.auto = 1
    await openIndex(app)
    await enter(app)
    // The first part finishes when it is removed, which must not skip the second.
    await app.click('Next')
    await sco.getByText('Know the signs').waitFor()
    await app.back()
    await expectOnSite(app, 3, 'cmi.core.lesson_location', 'signs read')
    await expectOnSite(app, 2, 'cmi.core.lesson_status', 'incomplete')

    await enter(app)
    // Nothing clicks "Next" here: the second part has to appear because the first one finished and
    // the package is set to lead on.
    await slidesOf(app).getByText('Got it').evaluate(finishSoon)
    await sco.getByText('Know the signs').waitFor()
  },

  async 'a SCORM package that is open when the connection returns, and is left while the site is silent'(
    app,
  ) {
    const slides = slidesOf(app)
    await openIndex(app)
    await enter(app)
    // Makes sure that the attempt is on the site before the connection goes, so that it has to
    // move to the device in the middle of play.
    await expectOnSite(app, 2, 'cmi.suspend_data', '0')

    await app.goOffline()
    await slides.getByText('Got it').click()
    await slides.getByText('Rule 2 of 3').waitFor()
    await app.goOnline()
    await expectOnSite(app, 2, 'cmi.suspend_data', '1')

    app.site.faults.push({ on: 'insert_scorm_tracks', hold: true })
    await slides.getByText('Got it').click()
    await slides.getByText('Rule 3 of 3').waitFor()
    await app.page.getByLabel('Back').last().click()
    // The site still holds the request at this point, so leaving must have put the tracks on the
    // device instead of waiting for an answer.
    await app.see(/has offline data/)
    app.site.clearFaults()
    await expectOnSite(app, 2, 'cmi.suspend_data', '2')
    await expectOnSite(app, 2, 'cmi.core.total_time', '00:00:00')
  },

  async 'a SCORM package that neither the site nor the device can save'(app) {
    const slides = slidesOf(app)
    await openIndex(app)
    await enter(app)
    await expectOnSite(app, 2, 'cmi.suspend_data', '0')

    const refuse = { errorcode: 'dberror', message: 'The database is down.' }
    app.site.faults.push({ on: 'insert_scorm_tracks', refuse })
    app.expectError(/Error executing function put|disk is full/)
    await app.page.evaluate(fillDisk, true)
    await slides.getByText('Got it').click()
    await app.see(/could be saved neither/)
    await app.stop('not saved')
    await app.click('OK')
    await app.back()
    await app.see(/Leave and lose it/)
    await app.stop('leave unsaved')
    await app.click('Cancel')
    // Cancelling starts the SCO again. It must resume at rule 2, which shows that the answer that
    // could not be saved is still in memory.
    await slides.getByText('Rule 2 of 3').waitFor()
    await app.page.evaluate(fillDisk, false)
    app.site.clearFaults()
    await app.back()
    await expectOnSite(app, 2, 'cmi.suspend_data', '1')
  },

  async 'downloading and updating a SCORM package'(app) {
    const scorm = scormOf(app)
    scorm.attempts[3] = { 1: { 2: done(), 3: done(), 4: done(), 5: done() } }
    scorm.settings.maxattempt = 1
    await openIndex(app)
    await app.stop('no attempts left')
    app.site.faults.push({ on: 'safety.zip', hold: true })
    await app.click('Enter')
    await app.see('Downloading')
    await app.stop('downloading', { loading: true })
    app.site.clearFaults()
    await slidesOf(app).getByText('You know the rules').waitFor()
    await app.see('Review mode')
    await app.stop('review')

    scorm.settings.sha1hash = 'second edition'
    const module = app.site.state.modules.find(({ modname }) => modname === 'scorm')!
    // In seconds, rounded up and a minute ahead, so that the change is later than the download
    // made just before, even within the same second.
    module.timemodified = Math.ceil(Date.now() / 1000) + 60
    // The transfer itself succeeds, so the failure comes from the content. The copy downloaded
    // earlier must survive it, as the last steps show.
    app.site.faults.push({ on: 'safety.zip', status: 200, body: 'no zip' })
    await app.back()
    await app.see(/The package has changed/)
    await app.click('Enter')
    await app.see(/could not be downloaded/)
    await app.click('OK')
    await app.stop('update failed')
    await app.click('Enter the downloaded version')
    await slidesOf(app).getByText('You know the rules').waitFor()
  },

  async 'a SCORM package that cannot be played here'(app) {
    scormOf(app).settings.version = 'SCORM_1.3'
    await openIndex(app)
    await app.see(/Only SCORM 1.2/)
    await app.stop('unsupported')
  },
} satisfies Tour

/** Runs in the SCO. Deferred, because finishing removes the frame that has to answer the call. */
function finishSoon() {
  // As a string, the code runs in the global scope of the frame, where it finds lms.
  setTimeout("lms.LMSFinish('')")
}

/** Runs in the page: makes every write to the SCORM stores fail, or work again. */
function fillDisk(isFull: boolean) {
  // Each call is evaluated separately and cannot reach the other's variables. The event lets the
  // listener left by the first call put back the original function.
  if (!isFull) return void dispatchEvent(new Event('disk-freed'))
  const { prototype } = IDBObjectStore
  const { put } = prototype
  // Changing the prototype also affects stores obtained from connections that are already open.
  // Other stores still get the original function, so only saving tracks fails.
  prototype.put = function (...input) {
    if (!this.name.startsWith('mod_scorm')) return put.apply(this, input)
    throw new DOMException('The disk is full.', 'QuotaExceededError')
  }
  addEventListener('disk-freed', () => (prototype.put = put))
}
