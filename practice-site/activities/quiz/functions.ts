/*
 * Answers the web service calls about quizzes, in one table for the quiz as a whole and one for
 * single attempts. Handlers that read or change attempts build an `OpenQuiz`, which first settles
 * those whose time has run out. Going on with an attempt leads through `resume`, looking back at
 * one through `openReview`, and both check the owner in `findAttempt`. Refusals are thrown, except
 * that a closed quiz or used-up attempts answer a start with a warning.
 */
import * as wire from '../../../src/addons/mod/quiz/wire.ts'
import { areaOf } from '../../areas.ts'
import { now } from '../../content/dates.ts'
import { define, type Call, type Functions } from '../../functions/define.ts'
import { decimal, flag, int, list, optional, record, text } from '../../parameters.ts'
import {
  autosaveAnswers,
  describeQuestion,
  maxTotalMark,
  processAnswers,
  type FormFields,
} from '../../questions/index.ts'
import { findById } from '../../records.ts'
import { need, Refusal } from '../../refusal.ts'
import { defineList, defineView, describeInstance } from '../modules.ts'
import { findQuiz, isOpen, OpenQuiz } from './attempts.ts'
import type { Quiz, QuizAttempt } from './content.ts'

/**
 * Missing fields become an empty list, so the code that searches them needs no test for undefined.
 */
const fields = optional(list(record({ name: text, value: text })), [])
const ofUser = { quizid: int, userid: optional(int) }
const onAttempt = { attemptid: int, preflightdata: fields }
/**
 * One object shared by several answers, so no handler may change it.
 */
const done = { status: true, warnings: [] }

/** The names of the active rules, with their descriptions. */
function rulesOf({ settings, password, otherRules = [] }: Quiz): [name: string, text?: string][] {
  const { attempts, timeclose, timelimit, allowofflineattempts } = settings
  const format = { dateStyle: 'full', timeStyle: 'short' } as const
  // Seconds become milliseconds for `Date`. The text is made even when `timeclose` is 0, but then
  // its rule is filtered out below.
  const closing = new Date(timeclose * 1000).toLocaleString('en', format)
  // The first item switches a rule on: 0, an empty text or undefined leaves it out. Minutes are
  // rounded up, so a limit of 90 seconds reads 2 mins.
  const rules: [isActive: unknown, name: string, text?: string][] = [
    [attempts, 'numattempts', `Attempts allowed: ${attempts}`],
    [allowofflineattempts, 'offlineattempts'],
    [timeclose, 'openclosedate', `This quiz closes on ${closing}.`],
    [password, 'password', 'To attempt this quiz you need to know its password.'],
    [timelimit, 'timelimit', `Time limit: ${Math.ceil(timelimit / 60)} mins`],
  ]
  // The built-in names get their prefix here, while the others already carry it and have no
  // description.
  return [
    ...rules
      .filter(([isActive]) => isActive)
      .map(([, name, words]): [string, string?] => [`quizaccess_${name}`, words]),
    ...otherRules.map((name): [string] => [name]),
  ]
}

/**
 * Runs when an attempt starts and again at every `resume`, so a client has to send the password
 * and the confirmation with each of those calls.
 */
function checkPreflight({ password, settings }: Quiz, preflight: FormFields) {
  const valueOf = (wanted: string) => preflight.find(({ name }) => name === wanted)?.value
  // A missing field gives undefined, which differs from the password and is refused like a wrong
  // one.
  if (password && valueOf('quizpassword') !== password) {
    throw new Refusal('passworderror', 'The password that you entered is incorrect.')
  }
  // Field values are texts, hence the comparison with '1' and not with a number.
  if (settings.allowofflineattempts && valueOf('confirmdatasaved') !== '1') {
    throw new Refusal('pleaseconfirm', 'Please confirm that you have no unsaved work elsewhere.')
  }
}

function findAttempt(call: Call, id: number) {
  const attempt = findById(call.state.quizAttempts, id, 'attempt')
  // Checked before the quiz is opened, so a call about somebody else's attempt expires nothing.
  if (attempt.userid !== call.user.id) throw new Refusal('notyourattempt', 'Not your attempt.')
  // Opening the quiz may finish this very attempt or make it overdue, so callers should look at
  // `attempt.state` only afterwards.
  return { attempt, opened: new OpenQuiz(call, attempt.quiz) }
}

/** Refuses unless the caller may go on with the attempt, and open the page if one is given. */
function resume(
  call: Call,
  {
    attemptid,
    preflightdata,
    page,
  }: { attemptid: number; preflightdata: FormFields; page?: number },
) {
  const { attempt, opened } = findAttempt(call, attemptid)
  if (!isOpen(attempt)) throw new Refusal('attemptalreadyclosed', 'This attempt is finished.')
  checkPreflight(opened.quiz, preflightdata)
  // Without a page an overdue attempt gets through, which lets its owner still see the summary and
  // submit it.
  if (page === undefined) return { attempt, opened }
  // Numbers outside the quiz, such as -1 or one past the last page, find nothing in `pages`.
  need(opened.quiz.pages[page], `page ${page}`)
  if (attempt.state === wire.ATTEMPT_OVERDUE) throw new Refusal('overdue', 'The time is up.')
  // With `currentpage` at 2, page 1 is refused while 2 and 3 are allowed. `mod_quiz_view_attempt`
  // is what moves `currentpage`.
  if (opened.quiz.settings.navmethod === 'sequential' && page < attempt.currentpage) {
    throw new Refusal('outofsequence', 'You cannot go back to an earlier page of this quiz.')
  }
  return { attempt, opened }
}

function openReview(call: Call, attemptId: number) {
  const { attempt, opened } = findAttempt(call, attemptId)
  // Abandoned attempts are no longer open, so they can be reviewed like finished ones.
  if (isOpen(attempt) || opened.quiz.forbidsReview) {
    throw new Refusal('noreview', 'You may not review this attempt.')
  }
  return { attempt, opened }
}

/**
 * Takes the usage out of what is sent and leaves its id as `uniqueid`.
 */
function describeAttempt({ usage, ...attempt }: QuizAttempt) {
  return { ...attempt, uniqueid: usage.id }
}

/** Of one page, or of all for -1. */
function describeQuestions(call: Call, opened: OpenQuiz, attempt: QuizAttempt, onlyPage = -1) {
  const area = areaOf('module', opened.module.id, 'mod_quiz', 'question')
  // Questions become read-only as soon as the attempt is no longer open, which is how a review
  // differs from a running page.
  const options = {
    siteUrl: call.site.url,
    fileUrl: (name: string) => `${call.site.url}/webservice/pluginfile.php${area}/${name}`,
    readonly: !isOpen(attempt),
    canRedo: true,
  }
  // First every question is replaced by its page number, so pages of two, one and one give 0, 0,
  // 1, 2. The index in that list plus 1 is the slot, as numbered by `start`. Pages are picked only
  // after that: filtering earlier would number the question of page 1 as slot 1 and not 3.
  return opened.quiz.pages
    .flatMap((questions, page) => questions.map(() => page))
    .flatMap((page, index) =>
      onlyPage < 0 || page === onlyPage
        ? [{ ...describeQuestion(attempt.usage, index + 1, options), page }]
        : [],
    )
}

const overviewFunctions: Functions = {
  mod_quiz_get_quizzes_by_courses: defineList('quiz', 'quizzes', (call, module) => {
    const { settings, pages, feedback } = findQuiz(call, module.instance)
    // Settings are spread over the module's description and win where names coincide. The password
    // is not among the settings, so it is not sent. `sumgrades` is the highest possible total
    // here, unlike in an attempt, where it is the total reached.
    return {
      ...describeInstance(call, module),
      ...settings,
      sumgrades: maxTotalMark(pages.flat()),
      hasquestions: Number(pages.length > 0),
      hasfeedback: Number(!!feedback),
    }
  }),

  mod_quiz_get_user_attempts: define(
    { ...ofUser, status: optional(text, 'finished'), includepreviews: optional(flag, false) },
    (call, { quizid, status, includepreviews }) => ({
      attempts: new OpenQuiz(call, quizid).attempts
        .filter((attempt) => status === 'all' || isOpen(attempt) === (status === 'unfinished'))
        .filter(({ preview }) => includepreviews || !preview)
        .map(describeAttempt),
    }),
  ),

  mod_quiz_get_quiz_access_information: define({ quizid: int }, (call, { quizid }) => {
    const { quiz, isTeacher, isClosed } = new OpenQuiz(call, quizid)
    // A rule without a description, such as `offlineattempts`, appears among the names only, so
    // the two lists do not match by position.
    return {
      canattempt: !isTeacher,
      canpreview: isTeacher,
      canreviewmyattempts: true,
      accessrules: rulesOf(quiz).flatMap(([, description]) => description ?? []),
      activerulenames: rulesOf(quiz).map(([name]) => name),
      preventaccessreasons: isClosed ? ['This quiz is closed.'] : [],
    }
  }),

  mod_quiz_get_attempt_access_information: define(
    { quizid: int, attemptid: optional(int, 0) },
    (call, { quizid, attemptid }) => {
      const opened = new OpenQuiz(call, quizid)
      // An `attemptid` of 0 stops the `&&` at once and gives an `endtime` of 0, which means none.
      // `obstacles` already exempts teachers, but `isClosed` does not, so they are exempted here.
      return {
        endtime: attemptid && opened.endOf(findAttempt(call, attemptid).attempt),
        isfinished: opened.obstacles.length > 0 || (opened.isClosed && !opened.isTeacher),
        preventnewattemptreasons: opened.obstacles,
      }
    },
  ),

  mod_quiz_get_quiz_required_qtypes: define({ quizid: int }, (call, { quizid }) => {
    const questions = new OpenQuiz(call, quizid).quiz.pages.flat()
    // The set leaves each type once, in the order of its first question.
    return { questiontypes: [...new Set(questions.map(({ type }) => type))] }
  }),

  mod_quiz_get_combined_review_options: define(ofUser, (call, { quizid }) => {
    const { forbidsReview } = new OpenQuiz(call, quizid).quiz
    const marks = forbidsReview
      ? wire.QUESTION_OPTIONS_MAX_ONLY
      : wire.QUESTION_OPTIONS_MARK_AND_MAX
    const options = [
      { name: 'marks', value: marks },
      { name: 'overallfeedback', value: Number(!forbidsReview) },
    ]
    // The options depend on the quiz alone, so what holds for some attempts holds for all.
    return { someoptions: options, alloptions: options }
  }),

  mod_quiz_get_user_best_grade: define(ofUser, (call, { quizid }) => {
    const grade = new OpenQuiz(call, quizid).bestGrade
    // Compared with undefined, so that a grade of 0 still counts as a grade.
    return { hasgrade: grade !== undefined, grade }
  }),

  mod_quiz_get_quiz_feedback_for_grade: define(
    { quizid: int, grade: decimal },
    (call, { quizid, grade }) => ({
      feedbacktext: call.text(new OpenQuiz(call, quizid).feedbackFor(grade)),
    }),
  ),

  mod_quiz_view_quiz: defineView('quiz', 'quizid'),
}

const attemptFunctions: Functions = {
  mod_quiz_start_attempt: define(
    { quizid: int, preflightdata: fields, forcenew: optional(flag, false) },
    (call, { quizid, preflightdata }) => {
      const opened = new OpenQuiz(call, quizid)
      // Opening the quiz has already dealt with attempts past their time, so one found here is
      // running, or overdue and waiting to be submitted.
      if (opened.attempts.some(isOpen)) {
        throw new Refusal('attemptstillinprogress', 'You have an attempt in progress already.')
      }
      // Only the first reason is reported. If there is none, `message` is undefined and the start
      // goes on.
      const [message] =
        opened.isClosed && !opened.isTeacher ? ['This quiz is closed.'] : opened.obstacles
      if (message) return { warnings: [{ message }] }
      // Comes before `start`, so a wrong password does not use up an attempt.
      checkPreflight(opened.quiz, preflightdata)
      return { attempt: describeAttempt(opened.start()), warnings: [] }
    },
  ),

  mod_quiz_get_attempt_data: define({ ...onAttempt, page: int }, (call, parameters) => {
    // `parameters` includes the page, so `resume` also applies its checks for range, time and
    // order.
    const { attempt, opened } = resume(call, parameters)
    const { page } = parameters
    // `nextpage` is -1 after the last page: in a quiz of three pages, 0 leads to 1, 1 to 2, and 2
    // to -1.
    return {
      attempt: describeAttempt(attempt),
      questions: describeQuestions(call, opened, attempt, page),
      nextpage: page + 1 < opened.quiz.pages.length ? page + 1 : -1,
    }
  }),

  mod_quiz_get_attempt_summary: define(onAttempt, (call, parameters) => {
    const { attempt, opened } = resume(call, parameters)
    return { questions: describeQuestions(call, opened, attempt) }
  }),

  mod_quiz_save_attempt: define({ ...onAttempt, data: fields }, (call, parameters) => {
    // Goes through `resume` without a page, so the order of pages plays no part in saving.
    autosaveAnswers(resume(call, parameters).attempt.usage, parameters.data)
    return done
  }),

  mod_quiz_process_attempt: define(
    { ...onAttempt, data: fields, finishattempt: optional(flag), timeup: optional(flag) },
    (call, parameters) => {
      const { attempt, opened } = resume(call, parameters)
      // Answers sent with an overdue attempt are left out, but the attempt can still be finished
      // with what was stored before.
      if (attempt.state === wire.ATTEMPT_IN_PROGRESS) processAnswers(attempt.usage, parameters.data)
      attempt.timemodified = now()
      // Finishing takes precedence when both flags are set. For `timeup`, the tolerance of -5
      // accepts a client whose clock runs up to five seconds ahead; `expire` then submits the
      // attempt or makes it overdue, depending on the grace period.
      if (parameters.finishattempt) opened.finish(attempt)
      else if (parameters.timeup) opened.expire(attempt, -5)
      // Read last, because `finish` and `expire` may just have changed it.
      return { state: attempt.state, warnings: [] }
    },
  ),

  mod_quiz_get_attempt_review: define(
    { attemptid: int, page: optional(int, -1) },
    (call, { attemptid, page }) => {
      const { attempt, opened } = openReview(call, attemptid)
      // An attempt without marks, such as an abandoned one, has null here and gets no feedback,
      // while a grade of 0 does.
      const grade = opened.gradeOf(attempt) ?? null
      const content = grade === null ? '' : call.text(opened.feedbackFor(grade))
      return {
        attempt: describeAttempt(attempt),
        questions: describeQuestions(call, opened, attempt, page),
        grade,
        additionaldata: content ? [{ title: 'Feedback', content }] : [],
      }
    },
  ),

  mod_quiz_view_attempt: define({ ...onAttempt, page: int }, (call, parameters) => {
    // `resume` throws before the assignment, so a refused page leaves `currentpage` as it was. In
    // a sequential quiz, this assignment is what closes the pages before it.
    resume(call, parameters).attempt.currentpage = parameters.page
    return done
  }),

  mod_quiz_view_attempt_summary: define(onAttempt, (call, parameters) => {
    // Called only for its refusals; there is nothing to record.
    resume(call, parameters)
    return done
  }),

  mod_quiz_view_attempt_review: define({ attemptid: int }, (call, { attemptid }) => {
    // As above, the call matters only for what it refuses.
    openReview(call, attemptid)
    return done
  }),
}

/**
 * The tables share no names, so the order of the spreads does not matter.
 */
export const quizFunctions: Functions = { ...overviewFunctions, ...attemptFunctions }
