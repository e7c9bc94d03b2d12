/*
 * Defines what a quiz and an attempt consist of, and seeds the course's quizzes. `addQuiz` creates
 * the module, stores the files its questions need, and adds a record whose settings are the usual
 * ones with the differences laid over them. Questions come from the shared bank or from
 * `revolution`, grouped in pages. No attempts are seeded; they arise when users start them.
 */
import { GRADEHIGHEST, type AttemptRecord } from '../../../src/addons/mod/quiz/wire.ts'
import { day } from '../../content/dates.ts'
import { bank, filesOfQuestions, type BankQuestion, type Usage } from '../../questions/index.ts'
import type { CourseModule, SiteState } from '../../state.ts'
import { addFiles, addModule } from '../seed.ts'

/** Times and durations are seconds; 0 means none. */
const usualSettings = {
  timeclose: 0,
  timelimit: 0,
  /** With a grace period an attempt whose time is up becomes overdue; without one it is submitted. */
  graceperiod: 0,
  autosaveperiod: 10,
  navmethod: 'free',
  allowofflineattempts: 0,
  preferredbehaviour: 'deferredfeedback',
  grade: 10,
  decimalpoints: 2,
  grademethod: GRADEHIGHEST,
  attempts: 0,
}

export interface Quiz {
  /** The module's `instance`. */
  id: number
  /**
   * The defaults are also the type, so a new setting needs a usual value before a quiz can use it.
   */
  settings: typeof usualSettings
  /**
   * Questions by page. Flattened, their order gives the slot numbers, so moving a question changes
   * what a running attempt's slots refer to.
   */
  pages: BankQuestion[][]
  password?: string
  /** Access rules besides those that follow from the settings. */
  otherRules?: string[]
  /**
   * Closes the review of finished attempts and limits the review options to the maximum marks.
   */
  forbidsReview?: boolean
  /** The overall feedback from a share of the grade upwards, highest first. */
  feedback?: [share: number, text: string][]
}

export interface QuizAttempt extends AttemptRecord {
  /**
   * The state of the questions in this attempt. It stays on the server: `describeAttempt` sends
   * only its id.
   */
  usage: Usage
}

/**
 * Merges the two lists into the type of the site state, so they are declared beside the code that
 * fills them.
 */
declare module '../../state.ts' {
  interface ActivityRecords {
    quizzes: Quiz[]
    quizAttempts: QuizAttempt[]
  }
}

/**
 * Shares, not grades, so one list fits every scale: 0.8 means 8 of 10 or 16 of 20. The entry for 0
 * ensures that each grade finds a text.
 */
const feedback: Quiz['feedback'] = [
  [0.8, '<p>Excellent. You know your way around.</p>'],
  [0.5, '<p>A good start. The review shows what to read again.</p>'],
  [0, '<p>Read the chapter once more, then try again.</p>'],
]

const revolution: BankQuestion[][] = [
  [
    { type: 'numerical', text: '<p>In which year was the Bastille stormed?</p>', value: 1789 },
    {
      type: 'truefalse',
      text: '<p>The Third Estate was that of the clergy.</p>',
      choices: [{ text: 'True' }, { text: 'False', fraction: 1 }],
    },
  ],
  [
    {
      type: 'shortanswer',
      text: '<p>In which city did the congress of 1815 redraw the map of Europe?</p>',
      answers: [{ text: 'Vienna', fraction: 1 }],
    },
  ],
  [
    {
      type: 'multichoice',
      text: '<p>Who wrote the Declaration of the Rights of Woman?</p>',
      choices: [{ text: 'Charlotte Corday' }, { text: 'Olympe de Gouges', fraction: 1 }],
    },
  ],
]

/**
 * Here `instance` is required, because it becomes the id under which `findQuiz` looks the quiz up.
 */
type Details = Pick<CourseModule, 'id' | 'section' | 'name' | 'instance'> & Partial<CourseModule>

export function seedQuizzes(state: SiteState) {
  // Both lists must exist before the first `addQuiz` pushes to one and before any call filters the
  // other.
  state.quizzes = []
  state.quizAttempts = []

  /** Only a quiz with a `maxgrade` is in the gradebook. */
  function addQuiz(
    details: Details,
    settings: Partial<Quiz['settings']>,
    content: Omit<Quiz, 'id' | 'settings'>,
  ) {
    const module = addModule(state, { modname: 'quiz', ...details })
    // The gradebook's maximum doubles as the quiz's grade, so the two agree unless `settings`
    // names another `grade`, which is spread later and wins.
    const grade = details.maxgrade ?? usualSettings.grade
    // Stored in the 'question' area, the same one from which `describeQuestions` builds file
    // addresses.
    addFiles(state, module, 'question', filesOfQuestions(content.pages.flat()))
    state.quizzes.push({
      id: module.instance,
      settings: { ...usualSettings, grade, ...settings },
      ...content,
    })
  }

  // The intro promises ten questions and two attempts; the pages below (3, 3 and 4 questions) and
  // `attempts` have to keep that true.
  addQuiz(
    {
      id: 113,
      section: 11,
      instance: 1,
      name: 'Parts of a cell',
      intro: '<p>Ten questions, two attempts.</p>',
      completion: 'automatic',
      maxgrade: 10,
    },
    { attempts: 2, timeclose: day(6) + 20 * 3600 },
    {
      feedback,
      pages: [
        [bank.powerhouse, bank.pigment, bank.plantParts],
        [bank.bacteria, bank.chromosomes, bank.organelles],
        [bank.osmosis, bank.magnification, bank.photosynthesis, bank.plantCell],
      ],
    },
  )
  // Sequential navigation makes `resume` refuse pages before the current one. With a `maxgrade` of
  // 20, the middle feedback starts at 10.
  addQuiz(
    {
      id: 213,
      section: 21,
      instance: 2,
      name: 'Dates and names',
      intro:
        '<p>One page after the other, with no way back. It works without a connection too.</p>',
      maxgrade: 20,
    },
    { allowofflineattempts: 1, navmethod: 'sequential', timeclose: day(24) + 12 * 3600 },
    { feedback, pages: revolution },
  )

  // Follows the order in which the bank declares its questions, so one inserted there shifts the
  // pages of the big revision.
  const everyType: BankQuestion[] = Object.values(bank)
  // Each number is where a page starts, and the next number is where it ends: entries 0 to 4, 5 to
  // 9, 10 to 12, 13 to 16, then 17 onwards. For the last page `all[page + 1]` is undefined, so
  // `slice` runs to the end. The grade of 100 is set directly, which keeps the quiz out of the
  // gradebook.
  addQuiz(
    {
      id: 1131,
      section: 12,
      instance: 3,
      name: 'The big revision',
      intro: '<p>Questions of every kind. Download them, and practise on the bus.</p>',
    },
    { allowofflineattempts: 1, grade: 100 },
    { pages: [0, 5, 10, 13, 17].map((at, page, all) => everyType.slice(at, all[page + 1])) },
  )
  // The only quiz here that does not use the usual deferred feedback.
  addQuiz(
    {
      id: 1132,
      section: 12,
      instance: 4,
      name: 'Check as you go',
      intro: '<p>Check each answer at once. A wrong one earns you a hint and another try.</p>',
    },
    { allowofflineattempts: 1, preferredbehaviour: 'interactive' },
    { feedback, pages: [[bank.powerhouse, bank.pigment], [bank.organelles]] },
  )
  // The password is written twice, in the intro for the reader and in the record for
  // `checkPreflight`; change both. The 300 seconds appear to users as 5 mins.
  addQuiz(
    {
      id: 1133,
      section: 12,
      instance: 5,
      name: 'Five-minute test',
      intro: '<p>The password is <b>membrane</b>.</p>',
    },
    { timelimit: 300, attempts: 3 },
    { password: 'membrane', pages: [[bank.pigment, bank.bacteria], [bank.chromosomes]] },
  )
  // Names in `otherRules` are passed on as they are, so the `quizaccess_` prefix has to be written
  // out.
  addQuiz(
    {
      id: 1134,
      section: 12,
      instance: 6,
      name: 'Supervised test',
      intro: '<p>Taken at the computers in room 204.</p>',
    },
    { attempts: 1 },
    { otherRules: ['quizaccess_supervisor'], pages: [[bank.cellSize, bank.divisions]] },
  )
}
