/*
 * Takes a user through a lesson, from the start of a retake to the report at its end. `submit`
 * passes a page to `pressButton` or `answerQuestion`, which add to the retake's `views` or
 * `attempts` and propose a jump; `follow` then turns that into the next page. Scores are worked
 * out from those records through `scoreOf` whenever they are wanted. `finish` needs the retake to
 * be in the lesson's list already, which `launch` sees to for students.
 */
import {
  LESSON_EOL,
  LESSON_NEXTPAGE,
  LESSON_PAGE_ESSAY,
  LESSON_PAGE_MATCHING,
  LESSON_PAGE_MULTICHOICE,
  LESSON_THISPAGE,
} from '../../../src/addons/mod/lesson/constants.ts'
import type { EndEntry, ProcessResult } from '../../../src/addons/mod/lesson/wire.ts'
import { now } from '../../content/dates.ts'
import type { Call } from '../../functions/define.ts'
import { setGrade } from '../../rules/gradebook.ts'
import { complete } from '../modules.ts'
import { retakesOf, type Visit } from './access.ts'
import { follow, isQuestion, judge, progressOf, readGiven, scoreOf } from './judge.ts'
import type { Answer, Lesson, Page, Retake } from './records.ts'
import { renderGiven } from './render.ts'

/**
 * Fields by name. A field that was not sent reads as undefined, so the readers need a default, as
 * `pressButton` has for `jumpto`.
 */
type Form = Record<string, string | undefined>

/**
 * Both times start equal, so the duration is 0 until `lessontime` moves on. The caller must store
 * the result; a given `time` lets a retake begin in the past.
 */
export function newRetake(userid: number, time = now()): Retake {
  return { userid, starttime: time, lessontime: time, isFinished: false, attempts: [], views: [] }
}

/** The caller's unfinished retake, begun now if there is none. A teacher's is not kept. */
export function launch({ user }: Call, { lesson, current, teaches }: Visit): Retake {
  const retake = current ?? newRetake(user.id)
  // The list holds the same object that is returned, so what `submit` adds to it later is kept.
  if (!current && !teaches) lesson.retakes.push(retake)
  return retake
}

export function figuresOf({ lesson, teaches }: Visit, retake: Retake | undefined, review: boolean) {
  // Without a retake an empty one is scored; it is not stored, so user 0 leaves no trace.
  const { earned, total } = scoreOf(lesson, retake ?? newRetake(0))
  const score = `${lesson.settings.custom ? 'Points' : 'Correct answers'} so far: ${earned} of ${total}`
  return {
    reviewmode: review,
    progress: review ? 100 : progressOf(lesson, retake),
    ongoingscore: lesson.settings.ongoing && !review && !teaches ? score : '',
  }
}

/** Records a submitted page in a retake. */
export function submit(lesson: Lesson, retake: Retake, page: Page, form: Form): ProcessResult {
  const result = isQuestion(page)
    ? answerQuestion(lesson, retake, page, form)
    : pressButton(retake, page, form)
  // The answer is recorded by now, so `follow` gets the retake with it included.
  retake.nextpageid = follow(lesson, page, result.newpageid, retake)
  retake.lessontime = now()
  // The page that `follow` found must come after the spread, or the raw jump would win.
  return { ...result, newpageid: retake.nextpageid }
}

/** A review takes the way of the finished retake, and records nothing. */
export function reviewPage({ attempts }: Retake, page: Page): ProcessResult {
  // A set keeps the order of first appearance: attempts on 104, 104 and 105 give [104, 105], so
  // 104 leads to 105 and 105 to the end. A page without attempts has index -1, which leads to the
  // first question asked.
  const asked = [...new Set(attempts.map(({ pageid }) => pageid))]
  return { newpageid: asked[asked.indexOf(page.id) + 1] ?? LESSON_EOL, correctanswer: true }
}

function pressButton({ views }: Retake, page: Page, form: Form): ProcessResult {
  const newpageid = Number(form.jumpto ?? LESSON_THISPAGE)
  // The form sends just the jump, so the button is found by it. If two buttons share a jump, the
  // first is recorded; if none fits, 0.
  const answerid = page.answers.find(({ jumpto }) => jumpto === newpageid)?.id ?? 0
  views.push({ pageid: page.id, answerid, timeseen: now() })
  return { newpageid, inmediatejump: true }
}

function answerQuestion(
  lesson: Lesson,
  { attempts }: Retake,
  page: Page,
  form: Form,
): ProcessResult {
  const given = readGiven(page, form)
  // Returns before anything is recorded, so an empty answer costs no try.
  if (!given.length)
    return { newpageid: LESSON_THISPAGE, noanswer: true, feedback: 'Please answer the question.' }
  const tries = attempts.filter(({ pageid }) => pageid === page.id).length + 1
  // The present try counts. With a maximum of 3, the second try leaves 1 and a fourth gives -1,
  // which is turned away unrecorded. A maximum of 0 means no limit.
  const left = (lesson.settings.maxattempts || Infinity) - tries
  if (left < 0)
    return {
      newpageid: LESSON_NEXTPAGE,
      maxattemptsreached: true,
      feedback: 'You have no tries left.',
    }

  const { answer, correct } = judge(lesson, page, given)
  attempts.push({
    pageid: page.id,
    answerid: answer?.id ?? 0,
    correct: Number(correct),
    timeseen: now(),
    given,
  })
  const isessayquestion = page.qtype === LESSON_PAGE_ESSAY
  // True for a wrong answer that matched nothing or whose jump is 0. A wrong answer with a jump of
  // its own goes there instead.
  const stays = !correct && !answer?.jumpto
  const offersRetry = lesson.settings.review && !correct && !isessayquestion
  // `mark` is a suffix for the CSS class, so its leading space matters; `usual` stands in when the
  // answer has no response.
  const [mark, usual] = correct
    ? [' correct', 'That is correct.']
    : isessayquestion
      ? ['', 'Your teacher will grade your essay.']
      : [' incorrect', 'That is not correct.']
  // The third piece opens a box that the last one closes, so these two must stay together.
  const feedback = [
    offersRetry
      ? `<div class="box feedback">That is ${tries > 1 ? 'still ' : ''}not right. Would you like to try again?</div>`
      : '',
    `<div class="box generalbox boxaligncenter">${page.contents}</div>`,
    `<div class="correctanswer generalbox"><em>Your answer</em> : ${renderGiven(page, given)}`,
    `<div class="box response${mark}">${responseOf(page, given, answer) || usual}</div></div>`,
  ]
  const tellsTries = offersRetry && stays && left > 0 && left < Infinity
  // The last wrong try moves on instead of staying. With a maximum of 1 this happens without
  // `maxattemptsreached`, which needs a second try.
  return {
    newpageid: stays && !left ? LESSON_NEXTPAGE : (answer?.jumpto ?? LESSON_THISPAGE),
    correctanswer: correct,
    isessayquestion,
    maxattemptsreached: stays && !left && tries > 1,
    feedback: feedback.join(''),
    messages: tellsTries ? [{ message: `Tries left for this question: ${left}` }] : [],
  }
}

/**
 * A matching page keeps its verdicts in the `answer` text, so that is returned there. An empty
 * result makes `answerQuestion` use its usual sentence.
 */
export function responseOf(page: Page, given: string[], answer?: Answer): string | undefined {
  if (page.qtype === LESSON_PAGE_MATCHING) return answer?.answer
  if (page.qtype !== LESSON_PAGE_MULTICHOICE) return answer?.response
  // Choices without a response are dropped, so that the join makes no blank lines.
  const chosen = page.answers.filter(({ id, response }) => response && given.includes(String(id)))
  return chosen.map(({ response }) => response).join('<br>')
}

/** Ends a retake, and writes the user's best one into the gradebook. */
export function finish(
  { state }: Pick<Call, 'state'>,
  { lesson, module }: Pick<Visit, 'lesson' | 'module'>,
  retake: Retake,
) {
  retake.isFinished = true
  const percents = retakesOf(lesson, retake.userid).map((each) => scoreOf(lesson, each).percent)
  // The best percentage counts, not the latest. Rounding before the division keeps two decimals:
  // 66.667 percent of 100 becomes 6667, then 66.67.
  const grade = Math.round(Math.max(...percents) * (module.maxgrade ?? 0)) / 100
  setGrade(state, module.id, retake.userid, { grade })
  complete(module, retake.userid)
}

/** The report at the end. Every value travels as a text. */
export function describeEnd(
  { site }: Call,
  { lesson, module, teaches }: Visit,
  retake: Retake,
  outOfTime: boolean,
): EndEntry[] {
  const entry = (name: string, value: unknown, message = '') => ({
    name,
    value: typeof value === 'string' ? value : JSON.stringify(value),
    message,
  })
  const entries = [entry('gradelesson', 1)]
  if (teaches) return [...entries, entry('displayofgrade', 1, 'Students see their grade here.')]
  entries.push(entry('progresscompleted', progressOf(lesson, retake)))
  const { questions, essays, essayPoints, earned, total, percent } = scoreOf(lesson, retake)
  // Leaves early when no question was answered, as the review link below reads the first attempt.
  if (!questions) {
    return [
      ...entries,
      outOfTime
        ? entry(
            'eolstudentoutoftimenoanswers',
            1,
            'The time ran out before you answered a question.',
          )
        : entry('welldone', 1, 'Well done!'),
    ]
  }
  const { custom, modattempts, grade: maximum = 0 } = lesson.settings
  // Keeps one decimal: 75.55 percent of 10 gives 75.55, then 76, then 7.6.
  const grade = Math.round((percent * maximum) / 10) / 10
  const withEssays = `You scored ${earned} of ${total - essayPoints} on the questions that are graded automatically. Essays still to be graded: ${essays}. Until then your score is ${earned} of ${total}.`
  // Starts at the page of the first attempt, where the way of `reviewPage` starts too.
  const reviewUrl = `${site.url}/mod/lesson/view.php?id=${module.id}&pageid=${retake.attempts[0].pageid}`
  return [
    ...entries,
    ...(custom
      ? []
      : [
          entry('numberofpagesviewed', questions, `Questions answered: ${questions}`),
          entry('numberofcorrectanswers', earned, `Correct answers: ${earned}`),
        ]),
    essays
      ? entry('displayscorewithessays', { score: earned, grade: total }, withEssays)
      : entry(
          'displayscorewithoutessays',
          { score: earned, grade: total },
          `You scored ${earned} of ${total}.`,
        ),
    entry(
      'yourcurrentgradeisoutof',
      { grade, total: maximum },
      `Your grade is ${grade} out of ${maximum}.`,
    ),
    ...(modattempts ? [entry('reviewlesson', reviewUrl)] : []),
  ]
}
