/*
 * Walks through a whole downloaded course under bad conditions. One walk opens activities on a
 * slow site and then on one that never answers, and measures how many answers in a row, or how
 * much time, each opening takes. The other works through the activities offline, reconnects, and
 * waits until the site's state shows that work. The lists `reading`, `working` and `openings` hold
 * the steps and expectations, and the walks at the end run through them.
 */
import { setTimeout as delay } from 'node:timers/promises'
import type { Tour, Visitor } from '#tour'

/** Each activity's own walks cover both widths. */
export const onlyWidth = 400

/**
 * The user id by which the checks tell this student's records from those of others.
 */
const maya = 3
/** Milliseconds; half the shortest interval of a periodic task. */
const arrivalTimeout = 150_000
/** Milliseconds for each answer of a slow site. */
const answerTime = 1500
/**
 * Milliseconds within which what is on the device has to show. The application takes a site for silent after 3.5 s,
 * and gives up a call after 30 s. So this finds a screen that waits for calls, also on a busy machine.
 */
const readyTime = 15_000

type State = Visitor['site']['state']

/**
 * One activity of the offline walk. `run` starts on the activity's first screen and may end on a
 * deeper one, since `backToSection` finds the way back.
 */
interface Use {
  activity: string
  /** What the student does in the activity without a connection. */
  run(app: Visitor): Promise<unknown>
  /** Whether the site has that work, exactly once. */
  hasArrived?(state: State): boolean
}

/**
 * Splitting gives one piece more than there are matches: 1 piece if the text is missing, 2 if it
 * is there once, 3 if it was sent twice. The text is sought in JSON, where quotes around it make
 * it match a whole string value. The records must not be undefined, which has no JSON text to
 * split.
 */
const isOnce = (text: string, records: unknown) => JSON.stringify(records).split(text).length === 2
/**
 * A file that was uploaded twice fails this just like a missing one. `area` needs to be just a
 * part of the file's area.
 */
const hasFile = ({ files }: State, name: string, area: string) =>
  files.filter((file) => file.name === name && file.area.includes(area)).length === 1

const seeInFrame = (app: Visitor, text: string) => app.packagePage.getByText(text).waitFor()

async function attach(app: Visitor, name: string) {
  await app.click('Add file')
  await app.pickFile(name)
}

/** Waits until the visible screen shows a picture or video from the course's files. */
function seeMedia(app: Visitor) {
  // Runs inside the page, so it cannot use variables from out here. Screens below the visible one
  // are inert and skipped. A video counts once its width is known; a picture must be wider than
  // 200 pixels, which leaves out small icons and pictures that have not loaded.
  return app.page.waitForFunction(() =>
    [...document.querySelectorAll('ion-content:not([inert] *) :is(img, video)')].some((media) =>
      media instanceof HTMLVideoElement
        ? media.videoWidth > 0
        : (media as HTMLImageElement).naturalWidth > 200,
    ),
  )
}

/**
 * Nothing here has to reach the site, so these have no `hasArrived` and `listNotArrived` does not
 * look at them.
 */
const reading: Use[] = [
  {
    activity: 'The living cell',
    async run(app) {
      await app.click('Table of contents', 'Inside the cell')
      await app.see('A membrane holds everything together')
    },
  },
  { activity: 'Using the microscope', run: seeMedia },
  { activity: 'A paramecium swims', run: seeMedia },
  { activity: 'Key to pond animals', run: (app) => seeInFrame(app, 'Look here') },
  { activity: 'Ecology reader', run: (app) => seeInFrame(app, 'Nobody lives alone') },
  { activity: 'Worksheets', run: (app) => app.click('Genes', 'Answers') },
]

/**
 * Work that has to be sent later. Each `run` leaves a distinctive text, file or state behind, by
 * which its `hasArrived` finds it on the site.
 */
const working: Use[] = [
  {
    activity: 'Words of the cell',
    async run(app) {
      await app.click('Chloroplast')
      await app.see('Counting chloroplasts.pdf')
      await app.backToList()
      await app.click('Add a new entry')
      await app.fill('Concept', 'Amoeba')
      await app.fill('Definition', 'It moves by changing its shape.')
      await attach(app, 'amoeba.txt')
      await app.click('Save')
      await app.see('Not sent')
    },
    // The entry and its attachment are checked separately, since an entry can arrive without its
    // file.
    hasArrived: (state) =>
      isOnce('changing its shape', state.glossaryEntries) &&
      hasFile(state, 'amoeba.txt', 'mod_glossary'),
  },
  {
    activity: 'Lab report: osmosis',
    async run(app) {
      await app.click('Add a new attempt')
      await app.fill('Online text submissions', 'Written on the train.')
      await attach(app, 'Strips.pdf')
      await app.click('Save', 'OK')
      await app.see(/has offline data/)
    },
    hasArrived: (state) =>
      isOnce('on the train', state.assignments) &&
      hasFile(state, 'Strips.pdf', 'assignsubmission_file'),
  },
  {
    activity: 'Draw what you see',
    async run(app) {
      await app.click(/This is my own work/, 'Submit assignment', 'OK')
      await app.see(/has offline data/)
    },
    // Nothing is typed in this activity, so there is no text to look for. The status of the
    // student's own submission has to tell.
    hasArrived: ({ assignments }) =>
      assignments[0].submissions.some(
        ({ userid, status }) => userid === maya && status === 'submitted',
      ),
  },
  {
    activity: 'From gene to protein',
    async run(app) {
      await app.click('Start lesson', 'Begin', 'In the nucleus', 'Submit', 'Continue')
      await app.click('Lesson menu', 'Translation', 'Next')
      await app.fill('Your answer', 'the ribosome')
      await app.click('Submit', 'Continue')
      await app.select('mRNA', 'Carries the message')
      await app.select('tRNA', 'Brings amino acids')
      await app.select('rRNA', 'Forms the ribosome')
      await app.click('Submit', 'Continue', 'False', 'Submit', 'Continue')
      await app.fill('Your answer', 'The original stays safe.')
      await app.click('Submit', 'Continue')
      await app.see(/finished this attempt offline/)
    },
    // Counts answers from the student's finished attempts alone, so an attempt that arrived
    // without its end is still missing. The last answer typed is the one sought.
    hasArrived: ({ lessons }) =>
      isOnce(
        'The original stays safe.',
        lessons[0].retakes
          .filter(({ userid, isFinished }) => userid === maya && isFinished)
          .flatMap(({ attempts }) => attempts.map(({ given }) => given)),
      ),
  },
  {
    activity: 'Safe in the laboratory',
    async run(app) {
      // The content sits in a frame within the frame of the player, and some of its pages have a
      // further frame inside.
      const sco = app.page.frameLocator('.qxa-scorm-stage iframe').frameLocator('iframe')
      await app.click('Enter')
      for (let rule = 0; rule < 3; rule++) {
        await sco.frameLocator('frame').getByText('Got it').click()
      }
      await app.click('Next')
      // Waits for the new page before the next click, which could otherwise come while the old
      // page is still there.
      await sco.getByText('Know the signs').waitFor()
      await app.click('Next')
      await sco.getByText('Stay calm').waitFor()
      await app.click('Table of contents', /Final check/)
      await sco.getByText('Before filling it').click()
      await app.back()
      await app.see(/has offline data/)
    },
    // With its quotes, the word matches a complete value and not a part of a longer one. Without
    // an attempt of this student the empty object stands in, so that the search finds nothing
    // instead of failing.
    hasArrived: ({ scorms }) => isOnce('"passed"', scorms[0].attempts[maya] ?? {}),
  },
  {
    activity: 'Your day in the laboratory',
    async run(app) {
      await app.click('Friday', 'Save my choice')
      await app.see(/has offline data/)
    },
    hasArrived: ({ choices }) =>
      choices[0].options.some(({ text, userids }) => text === 'Friday' && userids.includes(maya)),
  },
  {
    activity: 'The big revision',
    async run(app) {
      await app.click('Continue the last attempt', 'The nucleus', 'Next')
      await app.page.locator('#qxa-mod_quiz-question-6').getByRole('textbox').fill('leaf green')
      await app.click('Open the navigation panel', /Finish attempt/)
      await app.click('Submit all and finish', 'OK')
      await app.see('Finished but not synchronized')
    },
    // An answer in an attempt that is still open does not count: the site must also have been told
    // that the attempt is finished.
    hasArrived: ({ quizAttempts }) =>
      isOnce(
        'leaf green',
        quizAttempts.filter(({ state }) => state === 'finished'),
      ),
  },
  {
    activity: 'Field notes',
    // Leaves two pieces of work in one forum, a reply with a file and a new discussion, so that
    // both have to be kept and sent.
    async run(app) {
      await app.click('Water temperatures, week 2', 'Reply')
      await app.fill('Message', 'There was ice at the edge.')
      await attach(app, 'week 3.csv')
      await app.click('Post to forum')
      await app.see('Not sent')
      await app.backToList()
      await app.click('Add a new discussion topic')
      await app.fill('Subject', 'The long net')
      await app.fill('Message', 'Who took it home?')
      await app.click('Post to forum')
      await app.see('Not sent')
    },
    // All three parts must be there; a reply without its file, or without the new discussion,
    // still counts as missing.
    hasArrived: (state) =>
      isOnce('ice at the edge', state.discussions) &&
      isOnce('Who took it home?', state.discussions) &&
      hasFile(state, 'week 3.csv', 'mod_forum'),
  },
  {
    activity: 'Species we found',
    async run(app) {
      await app.see('Common frog')
      await app.click('Add entries')
      await app.fill('Species', 'White water lily')
      await app.select('Kind', 'Plant')
      await app.fill('Count', '12')
      await app.click('Save')
      await app.see(/has offline data/)
    },
    hasArrived: ({ dataEntries }) => isOnce('White water lily', dataEntries),
  },
  {
    activity: 'Pond diary',
    async run(app) {
      await app.see('The first tadpoles')
      await app.click('Info', 'Create page')
      await app.fill('Title of the new page', 'Winter')
      await app.fill('Content', 'The newts have gone ashore.')
      await app.click('Save')
      await app.see(/has offline data/)
    },
    // Looks for a part of the page's content and not for its title.
    hasArrived: ({ subwikis }) => isOnce('gone ashore', subwikis),
  },
  {
    activity: 'How was the field trip?',
    async run(app) {
      await app.click('Answer the questions')
      await app.page.getByRole('radio', { name: 'Yes' }).check()
      await app.page.getByRole('checkbox', { name: 'Newts' }).check()
      await app.fill(/How many hours/, '3.75')
      await app.click('Next page')
      await app.select(/Where did you sample/, 'Reeds')
      await app.click('Next page')
      await app.page.getByRole('radio', { name: '(3) Good' }).check()
      await app.click('Submit your answers')
      await app.see(/saved on this device/)
    },
    // The quotes make this match the text "3.75" as a whole value; a number would stand in the
    // JSON without them.
    hasArrived: ({ feedbacks }) => isOnce('"3.75"', feedbacks[0].submissions),
  },
  {
    activity: 'About your learning',
    async run(app) {
      // Answers the six required ratings. Menus are enough, since this walk runs at a single,
      // narrow width.
      for (let number = 1; number <= 6; number++)
        await app.select(RegExp(`^${number}\\. `), 'Often')
      await app.select(/How long/, '2 to 5 minutes')
      await app.fill(/anything else/, 'More field trips, please.')
      await app.click('Submit', 'OK')
      await app.see(/has offline data/)
    },
    hasArrived: ({ surveys }) => isOnce('More field trips', surveys[0].answers),
  },
]

/**
 * One measured step: a click, and what must be visible before the time stops.
 */
interface Opening {
  /** What is clicked, in a list of activities or on the screen that opened last. */
  click: string
  /**
   * Has to come from the content of the activity, so that a screen which has opened but is still
   * loading does not count.
   */
  shows: string | RegExp
  /** How many answers of the site the opening takes, one after the other. */
  answers: number
  /** Whether the next one is opened from this screen. */
  stays?: boolean
}

/**
 * The order matters where `stays` is set: the discussion is clicked inside the forum and the word
 * inside the glossary, so each must directly follow its parent. Both passes of the walk use this
 * list.
 */
const openings: Opening[] = [
  { click: 'Using the microscope', shows: 'Carry it with both hands.', answers: 3 },
  { click: 'The living cell', shows: /smallest thing that is alive/, answers: 3 },
  { click: 'Lab report: osmosis', shows: 'Add a new attempt', answers: 2 },
  { click: 'From gene to protein', shows: 'Start lesson', answers: 3 },
  { click: 'The big revision', shows: 'Continue the last attempt', answers: 4 },
  { click: 'Field notes', shows: 'Water temperatures, week 2', answers: 3, stays: true },
  { click: 'Water temperatures, week 2', shows: 'Reply', answers: 1 },
  { click: 'Words of the cell', shows: 'Chloroplast', answers: 2, stays: true },
  { click: 'Chloroplast', shows: 'Counting chloroplasts.pdf', answers: 1 },
  { click: 'Species we found', shows: 'Common frog', answers: 5 },
  { click: 'Pond diary', shows: /first tadpoles/, answers: 5 },
  { click: 'How was the field trip?', shows: 'Answer the questions', answers: 3 },
  { click: 'Your day in the laboratory', shows: 'Friday', answers: 2 },
  { click: 'About your learning', shows: /anything else/, answers: 2 },
  { click: 'Safe in the laboratory', shows: 'Enter', answers: 3 },
]

/**
 * Downloads all sections, answering the dialogs on the way. What the walks do later without a
 * usable connection depends on this having finished.
 */
async function downloadCourse(app: Visitor) {
  await app.openCourse()
  await app.click('Info', 'Enable download sections')
  const row = app.page.locator('ion-item', { hasText: 'All sections' })
  await row.getByLabel('Download').click()
  // Not by `app.find`, which would wait for the spinner behind the dialogs.
  const prompt = app.page.getByRole('dialog', { name: 'Microscope licence' })
  await prompt.getByLabel('Lesson password').fill('lens&light')
  await app.press('Enter')
  // An exact name, since a loose match would also take other buttons that contain these letters.
  await app.page.getByRole('button', { name: 'OK', exact: true }).click()
  // The row loses both labels when the download is complete. If "Download" came back after a
  // failure, this would wait in vain and end the walk.
  await row.getByLabel(/Download|Loading/).waitFor({ state: 'detached' })
  await app.stop('downloaded')
}

async function useEveryActivity(app: Visitor) {
  await app.openCourse()
  await app.click('All sections')
  // Reading comes first, then the work, all from the same list of sections. Every activity has to
  // lead back there before the next can be clicked.
  for (const { activity, run } of [...reading, ...working]) {
    await app.click(activity)
    await run(app)
    await backToSection(app)
  }
}

async function backToSection(app: Visitor) {
  // Activities end at different depths, so this goes back one screen at a time until the address
  // is that of the section.
  for (;;) {
    // Found before the address is read, so that the check is made when a screen is there to go
    // back from.
    const back = await app.find('Back')
    if (app.page.url().includes('qx_course-section')) return
    await back.click()
  }
}

function listNotArrived({ state }: Visitor['site']): string[] {
  // Judges the site's state at the moment of the call, so a caller who waits has to call it again.
  // An entry without `hasArrived` would be listed as missing forever.
  return working.filter(({ hasArrived }) => !hasArrived?.(state)).map(({ activity }) => activity)
}

/** Makes what is cached too old to serve by itself. */
const letTimePass = (app: Visitor) =>
  app.page.evaluate('Date.now = ((now) => () => now() + 600_000)(Date.now)')

/** Slows the site down, and counts the answers for which somebody has to wait one after the other. */
function countAnswers(site: Visitor['site']) {
  let count = 0
  // Starts at 0, so the very first request counts as a step.
  let end = 0
  site.intercept = async () => {
    const now = performance.now()
    // With answers of 1500 ms, requests at 0 and 400 count once and move the end to 1900. One at
    // 1600 still falls within that and moves it to 3100, and one at 3200 is the second step.
    if (now >= end) count++
    // Requests that start during an answer run beside it, and count as no further step.
    end = now + answerTime
    return { delay: answerTime }
  }
  // A function and not the number, because the count goes on growing while the walk runs.
  return () => count
}

async function openEveryActivity(app: Visitor, check: (opening: Opening, time: number) => void) {
  for (const opening of openings) {
    // The time runs from the click until the expected content shows. The check comes before going
    // back, so the way back is not part of it.
    check(opening, await app.time(opening.click, opening.shows))
    // Not `app.back`, which would wait for the requests that nobody answers.
    while (!opening.stays && !app.page.url().includes('qx_course-section')) await app.page.goBack()
  }
}

export default {
  async 'a downloaded course on a slow connection, and with dead Wi-Fi'(app) {
    await app.signIn('student')
    await downloadCourse(app)
    await app.click('All sections')
    await app.stop('all sections')

    // Collected instead of thrown at once, so that one run names every opening that is too slow.
    const tooSlow: string[] = []
    await letTimePass(app)
    // Starts after the download and the first list, which therefore run at full speed and are not
    // counted.
    const countedAnswers = countAnswers(app.site)
    let before = countedAnswers()
    await openEveryActivity(app, ({ click, answers }) => {
      const count = countedAnswers() - before
      // The figures are upper limits; an opening that needs fewer answers passes.
      if (count > answers) tooSlow.push(`${click}: ${count} answers in a row, not ${answers}`)
      // Each opening is measured from here. Requests that are made on the way back therefore count
      // towards the next one.
      before = countedAnswers()
    })

    // The first pass has refreshed the cache, so it has to age again. The shifts add up: the
    // page's clock is now 20 minutes ahead.
    await letTimePass(app)
    // Takes the place of the slow answers. Requests now hang, so a screen that waits for one
    // cannot show in time.
    app.site.intercept = async () => ({ hold: true })
    await openEveryActivity(app, ({ click }, time) => {
      if (time > readyTime) tooSlow.push(`${click}: ${Math.round(time)} ms with dead Wi-Fi`)
    })
    if (tooSlow.length) throw new Error(tooSlow.join('\n'))
  },

  async 'a whole course without a connection'(app) {
    await app.signIn('student')
    await downloadCourse(app)

    await app.goOffline()
    // Starts the application while offline, so what it shows has to come from the device and not
    // from the memory of the earlier run.
    await app.start()
    await useEveryActivity(app)
    // Tests the checks themselves. One that holds before anything was sent, say because the course
    // already contains its text, would prove nothing later, so the whole of `working` must still
    // be missing here.
    if (listNotArrived(app.site).length < working.length) {
      throw new Error('Some work counts as arrived before the connection is back.')
    }

    await app.goOnline()
    const deadline = Date.now() + arrivalTimeout
    // Stops as soon as the last piece is there, and otherwise at the deadline, 150 seconds after
    // reconnecting.
    while (listNotArrived(app.site).length && Date.now() < deadline) await delay(100)
    // Listed once more because the loop may have ended by the deadline; the error then names the
    // activities whose work did not arrive.
    const missing = listNotArrived(app.site)
    if (missing.length) throw new Error(`Not on the site: ${missing.join(', ')}`)
    await app.stop('all sent')
  },
} satisfies Tour
