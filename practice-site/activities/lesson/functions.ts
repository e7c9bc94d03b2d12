/*
 * Answers the requests for reading and playing lessons. Handlers that open pages or play go
 * through admit, which throws if something keeps the caller out; those that only describe use
 * visit and leave the reasons aside. While playing, launch supplies the retake, submit takes an
 * answer and finish closes the retake. In review the last finished retake takes its place, and
 * launch, submit and finish are not called.
 */
import { LESSON_EOL, LESSON_PAGE_BRANCHTABLE } from '../../../src/addons/mod/lesson/constants.ts'
import { now } from '../../content/dates.ts'
import { describeFile, filesIn } from '../../files/files.ts'
import { define, type Call, type Functions } from '../../functions/define.ts'
import { flag, int, list, optional, record, text } from '../../parameters.ts'
import { need, Refusal } from '../../refusal.ts'
import { defineList, describeInstance, reportView } from '../modules.ts'
import { admit, reasonsAgainst, retakesOf, visit, type Visit } from './access.ts'
import { enter, findPage, follow, isQuestion, pageAfter } from './judge.ts'
import { describeEnd, figuresOf, finish, launch, reviewPage, submit } from './play.ts'
import type { Page } from './records.ts'
import { renderPage } from './render.ts'

const entrance = { lessonid: int, password: optional(text) }
const playing = { ...entrance, review: optional(flag, false) }

const listFiles = ({ site, state }: Call, area: string) =>
  filesIn(state, area).map((file) => describeFile(site, file))

function describeLesson(call: Call, found: Visit, password?: string) {
  const { module, lesson, area } = found
  const known = {
    ...describeInstance(call, module),
    allowofflineattempts: lesson.settings.allowofflineattempts,
  }
  // Only the password hides the settings and media files; a closed lesson or a used-up attempt
  // doesn't. The list of lessons passes no password, so there a protected lesson stays in its
  // short form for callers who don't teach it.
  const isLocked = reasonsAgainst(found, password).some(
    ({ reason }) => reason === 'passwordprotectedlesson',
  )
  return isLocked
    ? known
    : { ...known, ...lesson.settings, mediafiles: listFiles(call, area('mediafile')) }
}

/**
 * `type` is 0 for a question and 1 for other pages, and `nextpageid` is 0 on the last page.
 */
function describePage(call: Call, { lesson, area }: Visit, page: Page) {
  const { id, qtype, qoption, title } = page
  return {
    id,
    qtype,
    qoption,
    title,
    type: Number(!isQuestion(page)),
    contents: call.text(page.contents, area('page_contents')),
    nextpageid: pageAfter(lesson, page)?.id ?? 0,
    display: 1,
    displayinmenublock: qtype === LESSON_PAGE_BRANCHTABLE,
  }
}

/**
 * The pages of a lesson share one file area, so a file counts as a page's own if its name occurs
 * in the page's contents.
 */
function contentFiles(call: Call, { area }: Visit, page: Page) {
  return listFiles(call, area('page_contents')).filter(({ filename }) =>
    page.contents.includes(filename),
  )
}

/**
 * Without a userid these are the caller's own; somebody else's need a caller who teaches. The
 * handlers pick one with `at`, so attempt 0 is the first, and a number out of range ends in an
 * empty list.
 */
function ownRetakes(call: Call, lessonid: number, userid = call.user.id) {
  const { lesson, teaches } = visit(call, lessonid)
  if (userid !== call.user.id && !teaches)
    throw new Refusal('nopermissions', 'These attempts are not yours.')
  return retakesOf(lesson, userid)
}

/**
 * Nothing is there to review until a retake is finished, hence the check by need.
 */
const reviewed = ({ finished }: Visit) => need(finished.at(-1), 'a finished attempt')

/** Sites send some ids as text. */
const withPageIdAsText = <T extends { pageid: number }>(record: T) => ({
  ...record,
  pageid: String(record.pageid),
})

export const lessonFunctions: Functions = {
  mod_lesson_get_lessons_by_courses: defineList('lesson', 'lessons', (call, { instance }) =>
    describeLesson(call, visit(call, instance)),
  ),

  mod_lesson_get_lesson: define(entrance, (call, { lessonid, password }) => ({
    lesson: describeLesson(call, visit(call, lessonid), password),
    warnings: [],
  })),

  mod_lesson_get_lesson_access_information: define({ lessonid: int }, (call, { lessonid }) => {
    // Lists the reasons instead of refusing, and judges without a password, so a protected lesson
    // names that reason each time to a caller who doesn't teach.
    const found = visit(call, lessonid)
    return {
      canmanage: found.teaches,
      canviewreports: found.teaches,
      reviewmode: false,
      attemptscount: found.finished.length,
      firstpageid: found.lesson.pages[0].id,
      lastpageseen: found.current?.nextpageid ?? 0,
      leftduringtimedsession: !!found.current?.nextpageid,
      preventaccessreasons: reasonsAgainst(found),
    }
  }),

  mod_lesson_view_lesson: define(entrance, (call, request) => {
    // admit comes first, so that a refused caller's view isn't reported.
    reportView(call, admit(call, request).module)
    return { status: true, warnings: [] }
  }),

  mod_lesson_get_pages: define(entrance, (call, request) => {
    // `review: true` lifts the rule of a single attempt, so that somebody who has used it can
    // still fetch the pages. Deadline and password still apply.
    const found = admit(call, { ...request, review: true })
    const pages = found.lesson.pages.map((page) => ({
      page: describePage(call, found, page),
      jumps: page.answers.map(({ jumpto }) => jumpto),
      filessizetotal: contentFiles(call, found, page).reduce(
        (sum, { filesize }) => sum + filesize,
        0,
      ),
    }))
    return { pages, warnings: [] }
  }),

  mod_lesson_get_pages_possible_jumps: define({ lessonid: int }, (call, { lessonid }) => {
    // The current retake matters for cluster jumps: they lead to a question that it hasn't
    // answered, so the same jump can give another result later.
    const { lesson, current } = visit(call, lessonid)
    const jumps = lesson.pages.flatMap((page) =>
      page.answers.map(({ jumpto }) => ({
        pageid: page.id,
        jumpto,
        calculatedjump: follow(lesson, page, jumpto, current),
      })),
    )
    return { jumps, warnings: [] }
  }),

  mod_lesson_get_page_data: define(
    { ...playing, pageid: int, returncontents: optional(flag) },
    (call, request) => {
      const found = admit(call, request)
      const { lesson, current } = found
      // The requested page may be one that is never shown, such as the start of a cluster. The
      // caller then gets the page it leads to, and newpageid says which.
      const newpageid = enter(lesson, findPage(lesson, request.pageid), current)
      // The end of a lesson is no page, so there is nothing to look up or describe.
      if (newpageid === LESSON_EOL) return { newpageid }
      const page = findPage(lesson, newpageid)
      const described = describePage(call, found, page)
      // In review this is the last answer to the page, or an empty array if there was none.
      // Outside review it is undefined, which lets renderPage tell the cases apart.
      const given = request.review
        ? (reviewed(found).attempts.findLast(({ pageid }) => pageid === page.id)?.given ?? [])
        : undefined
      return {
        newpageid,
        page: described,
        pagecontent: renderPage(page, described.contents, given),
        // Only a lesson that is judged on the device gives its solutions away.
        answers: page.answers.map((answer) =>
          lesson.settings.allowofflineattempts ? answer : { id: answer.id },
        ),
        contentfiles: contentFiles(call, found, page),
        displaymenu: true,
        ...figuresOf(found, current, request.review),
      }
    },
  ),

  mod_lesson_get_questions_attempts: define(
    { lessonid: int, attempt: int, userid: optional(int) },
    (call, { lessonid, attempt, userid }) => ({
      attempts:
        ownRetakes(call, lessonid, userid).at(attempt)?.attempts.map(withPageIdAsText) ?? [],
    }),
  ),

  mod_lesson_get_content_pages_viewed: define(
    { lessonid: int, lessonattempt: int },
    (call, { lessonid, lessonattempt }) => ({
      pages: ownRetakes(call, lessonid).at(lessonattempt)?.views.map(withPageIdAsText) ?? [],
    }),
  ),

  mod_lesson_get_user_timers: define(
    { lessonid: int, userid: optional(int) },
    (call, { lessonid, userid }) => ({
      timers: ownRetakes(call, lessonid, userid).map(({ starttime, lessontime, isFinished }) => ({
        starttime,
        lessontime,
        completed: Number(isFinished),
      })),
    }),
  ),

  mod_lesson_launch_attempt: define({ ...playing, pageid: optional(int) }, (call, request) => {
    const found = admit(call, request)
    if (!request.review) launch(call, found)
    return { messages: [], warnings: [] }
  }),

  mod_lesson_process_page: define(
    { ...playing, pageid: int, data: list(record({ name: text, value: text })) },
    (call, request) => {
      const found = admit(call, request)
      const page = findPage(found.lesson, request.pageid)
      // If a name is sent twice, the last value wins.
      const form = Object.fromEntries(request.data.map(({ name, value }) => [name, value]))
      const retake = request.review ? reviewed(found) : launch(call, found)
      const result = request.review
        ? reviewPage(retake, page)
        : submit(found.lesson, retake, page, form)
      // The figures are worked out after submit has had the retake, and they override fields of
      // the same name in the result.
      return {
        ...result,
        ...figuresOf(found, retake, request.review),
        displaymenu: true,
        warnings: [],
      }
    },
  ),

  mod_lesson_finish_attempt: define(
    { ...playing, outoftime: optional(flag, false) },
    (call, request) => {
      const found = admit(call, request)
      const retake = request.review ? reviewed(found) : launch(call, found)
      // lessontime is set before finish receives the retake. For callers who teach, the retake
      // isn't finished at all.
      if (!request.review && !found.teaches)
        finish(call, found, Object.assign(retake, { lessontime: now() }))
      // `found` dates from before finish, so its finished list lacks the retake just closed; that
      // is why it is passed separately.
      return {
        data: describeEnd(call, found, retake, request.outoftime),
        messages: [],
        warnings: [],
      }
    },
  ),
}
