/*
 * Drives the application in a browser through its question types. Two tours answer a whole quiz,
 * online and offline, and the others place items on questions of the gallery. In the quiz,
 * `answerRevision` takes the pages in the order of `revisionPages`, leaves and reopens each, and
 * compares its fields. Both quiz tours end with `expectReceived`, which reads the state of the
 * site instead of the screen.
 */
import assert from 'node:assert/strict'
import type { Tour, Visitor } from '#tour'

async function openQuestion(app: Visitor, type: string) {
  await app.start('gallery.html')
  await app.click('questions')
  await app.select('Type', type)
}

/**
 * With a string, the whole name has to match, so 'Gap 1' does not find 'Gap 1: xylem'. A regular
 * expression is not affected by `exact`.
 */
const control = (app: Visitor, name: string | RegExp) =>
  app.page.getByRole('button', { name, exact: true })

/**
 * The order of the names matters: an item comes first, then the place where it goes.
 */
async function tap(app: Visitor, ...names: string[]) {
  for (const name of names) await control(app, name).click()
}

/** Touches the middle of an item, moves down by some pixels, and lifts. Only a short way is a tap. */
async function touch(app: Visitor, name: string, distance: number) {
  // The rectangle is relative to the viewport, as are the points of the touch events below.
  const middle = await control(app, name).evaluate((element) => {
    const { x, y, width, height } = element.getBoundingClientRect()
    return { x: x + width / 2, y: y + height / 2 }
  })
  const end = { ...middle, y: middle.y + distance }
  // The touch goes through the DevTools protocol, which Playwright offers for Chromium alone,
  // since a click could not move between press and release.
  const devtools = await app.page.context().newCDPSession(app.page)
  await devtools.send('Emulation.setTouchEmulationEnabled', { enabled: true })
  await devtools.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: [middle] })
  await devtools.send('Input.dispatchTouchEvent', { type: 'touchMove', touchPoints: [end] })
  // The protocol wants no points at the end of a touch; the finger lifts where it last moved.
  await devtools.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] })
  await devtools.detach()
}

/** Taps a marker, then a point of the picture in its natural pixels. */
async function mark(app: Visitor, name: string, x: number, y: number) {
  await tap(app, name)
  const picture = control(app, /^A pond/)
  // A picture 800 pixels wide by nature and shown at 400 has the scale 0.5, so the point (240,
  // 210) is clicked at (120, 105). One scale serves both directions as long as the picture keeps
  // its proportions. It must have loaded, since its natural width is 0 before.
  const scale = await picture.evaluate(
    (image: HTMLImageElement) => image.width / image.naturalWidth,
  )
  await picture.click({ position: { x: x * scale, y: y * scale } })
}

/** The page's fields, without those that the site changes at a save. */
function readForm(app: Visitor): Promise<string> {
  return app.page.locator('form[name*=quiz]').evaluate((form: HTMLFormElement) => {
    // A list of pairs keeps fields that share a name, and their order, which an object would lose.
    const fields = [...new FormData(form)].filter(([name]) => !/sequencecheck|-seen/.test(name))
    return JSON.stringify(fields)
  })
}

/** How to answer each page of "The big revision". */
const revisionPages: ((app: Visitor) => Promise<void>)[] = [
  (app) => app.click('The mitochondrion', 'A cell wall', 'Chloroplasts', 'False', '64'),
  async (app) => {
    const boxes = app.page.getByRole('textbox')
    // The questions may appear in another order.
    await boxes.nth(4).waitFor()
    // The boxes are told apart by their position alone, so all five have to be there before the
    // first is filled.
    for (const [index, text] of ['chlorophyll', 'osmosis', '46', '45', '400'].entries()) {
      await boxes.nth(index).fill(text)
    }
  },
  async (app) => {
    await app.select('Nucleus', 'Holds the genes')
    await app.select('Sample A', 'Red blood cell')
    await app.select('Blank 1', 'carbon dioxide')
  },
  async (app) => {
    await app.fill('Answer 1', 'iodine')
    await app.click('keep air bubbles out')
    await tap(app, 'xylem', 'Gap 1', 'dead', 'Gap 2')
    await tap(app, 'Nucleus', 'The large purple ball', 'Tadpole', 'May')
  },
  async (app) => {
    await mark(app, 'Vertebrate', 240, 210)
    const essays = app.page.getByRole('textbox', { name: 'Answer' })
    await essays.nth(1).waitFor()
    await essays.nth(0).fill('Its cells lose water.')
    // `expectReceived` looks for this very text. Its line break and angle brackets would show if
    // the essay had been treated as HTML on the way.
    await essays.nth(1).fill('Peel the skin\nAdd <iodine>')
  },
]

/** Answers each page, leaves it, and expects to find it as it was left. Ends at the summary. */
async function answerRevision(app: Visitor, stopName: string) {
  for (const [index, answer] of revisionPages.entries()) {
    await answer(app)
    const given = await readForm(app)
    await app.click('Next')
    // After the last page comes the summary, which has another button for going back.
    if (index < revisionPages.length - 1) await app.click('Previous')
    else await app.click('Return to attempt')
    await app.stop(`${stopName} page ${index + 1}`)
    // The fields were read before the page was left, so a lost or altered answer shows here.
    assert.equal(await readForm(app), given)
    await app.click('Next')
  }
  await app.stop(`${stopName} summary`)
}

/** Expects the site to have an answer to every question, and the plain essay as it was typed. */
function expectReceived({ site }: Visitor) {
  const slots = site.state.quizAttempts.at(-1)?.usage.slots ?? []
  const unanswered = slots.filter(({ state }) => state === 'gaveup')
  // Comparing the texts, not their number, makes a failure name the questions without an answer.
  assert.deepEqual(
    unanswered.map(({ question }) => question.text),
    [],
  )
  // The plain essay has to stay the last question of the quiz. If there is no attempt at all, the
  // list above is empty and passes, but this check fails.
  assert.equal(slots.at(-1)?.response.answer, 'Peel the skin\nAdd <iodine>')
}

export default {
  async 'a quiz with every type, online'(app) {
    // This comes before the sign-in, so that the application meets the quizzes with the setting
    // already changed.
    for (const { settings } of app.site.state.quizzes) settings.allowofflineattempts = 0
    await app.signIn()
    await app.openActivity('The big revision')
    await app.click('Attempt quiz now')
    await answerRevision(app, 'online')
    await app.click('Submit all and finish', 'OK')
    await app.see('Review of attempt 1')
    await app.stop('quiz review')
    for (const name of ['Question 9', 'Question 14']) {
      const heading = app.page.getByRole('heading', { name, exact: true })
      await heading.evaluate((element) => element.scrollIntoView())
      await app.stop(`quiz review from ${name.toLowerCase()}`)
    }
    expectReceived(app)
  },

  async 'a downloaded quiz with every type, offline'(app) {
    await app.signIn()
    await app.openActivity('The big revision')
    await app.click('Attempt quiz now')
    // The attempt is opened online, so its first page has to be there before the connection goes.
    await app.see('The mitochondrion')
    await app.goOffline()
    await answerRevision(app, 'offline')
    const states = await app.page.locator('ion-note:visible').allTextContents()
    // After the heading come 6 + 3 + 7 + 3 = 19 states in the order of the questions. The three
    // unknown ones are the bare numbers 46, 45 and 400, which may lack a unit. The seven
    // incomplete ones are the questions with several parts on the third and fourth pages.
    assert.deepEqual(states, [
      'Status',
      ...Array(6).fill('Answer saved'),
      ...Array(3).fill('Cannot determine status'),
      ...Array(7).fill('Incomplete answer'),
      ...Array(3).fill('Answer saved'),
    ])
    await app.click('Submit all and finish', 'OK')
    await app.see('Last synchronization')
    await app.back()
    await app.goOnline()
    await app.click('The big revision')
    // `expectReceived` does not wait, so the finished attempt has to show here before the state of
    // the site is read.
    await app.see('Re-attempt quiz')
    expectReceived(app)
  },

  async 'placing words in a text'(app) {
    await openQuestion(app, 'ddwtos')
    // Choosing a word by keyboard moves the focus to the first gap, where Enter puts it.
    await app.keyboard.activate(/^xylem/)
    await app.keyboard.expectFocus(/^Gap 1$/)
    await app.press('Enter')
    // Moving 60 pixels is no tap, so the word stays in its gap and is found there again below. The
    // touches that move 8 pixels still count as taps.
    await touch(app, 'Gap 1: xylem', 60)
    await touch(app, 'living', 8)
    await touch(app, 'Gap 2', 8)
    await control(app, 'Gap 2: living').waitFor()
    await tap(app, 'Gap 1: xylem')
    await app.stop('into text')
    await app.click('Finish')
    await app.stop('into text review')
  },

  async 'placing labels and pictures on an image'(app) {
    await openQuestion(app, 'ddimageortext')
    await tap(app, 'Tadpole', 'May', 'Frog', 'August')
    await app.stop('pictures onto an image')
    // Two labels go to their places; the fifth name has none after it, so that label is chosen but
    // not placed.
    await tap(
      app,
      'Nucleus',
      'The large purple ball',
      'Chloroplast',
      'A small green oval',
      'Vacuole',
    )
    await app.stop('labels onto an image')
    await app.click('Finish')
    await app.stop('onto an image review')
  },

  async 'placing markers'(app) {
    await openQuestion(app, 'ddmarker')
    await mark(app, 'Vertebrate', 240, 210)
    await mark(app, 'Plant', 600, 60)
    // No point follows, so this marker is chosen but not placed.
    await tap(app, 'Mollusc')
    await app.stop('markers')
    await app.click('Finish')
    await app.stop('markers review')
  },
} satisfies Tour
