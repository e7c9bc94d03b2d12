/*
 * Gives teachers two reports on a lesson: figures over its retakes, and one retake page by page.
 * Both pass through `visitReports` before they read a retake, and neither changes the state.
 * Grades are worked out anew with `scoreOf`, and remarks come from `responseOf`, as in the
 * feedback that the student saw. Unfinished retakes are listed with their students but stay out of
 * the overall figures.
 */
import type { Call, Functions } from '../../functions/define.ts'
import { define } from '../../functions/define.ts'
import { int, optional } from '../../parameters.ts'
import { findAuthor, fullName } from '../../records.ts'
import { need, Refusal } from '../../refusal.ts'
import { retakesOf, visit } from './access.ts'
import { isQuestion, isShown, scoreOf } from './judge.ts'
import { responseOf } from './play.ts'
import type { Lesson, Page, Retake } from './records.ts'
import { renderCells, typeNames } from './render.ts'

const sum = (numbers: number[]) => numbers.reduce((total, each) => total + each, 0)

/**
 * Refuses a caller who does not teach here, and otherwise passes on what `visit` found.
 */
function visitReports(call: Call, lessonid: number) {
  const found = visit(call, lessonid)
  if (!found.teaches)
    throw new Refusal('nopermissions', 'You may not view the reports of this lesson.')
  return found
}

function describeStudent({ state }: Call, lesson: Lesson, id: number) {
  // `try` is the position among the user's retakes, the same number that `lessonattempt` takes
  // below.
  const attempts = retakesOf(lesson, id).map((retake, index) => ({
    try: index,
    grade: retake.isFinished ? scoreOf(lesson, retake).percent : null,
    end: Number(retake.isFinished),
    timestart: retake.starttime,
    timeend: retake.lessontime,
  }))
  // An unfinished retake counts as 0 here, though its own grade stays null.
  const bestgrade = Math.max(...attempts.map(({ grade }) => grade ?? 0))
  return { id, fullname: fullName(findAuthor(state, id)), bestgrade, attempts }
}

function describeAnswers(lesson: Lesson, page: Page, { attempts, views }: Retake) {
  // The last attempt is the one shown: after 1041 and then 1042 on page 104, the report has 1042.
  const attempt = attempts.findLast(({ pageid }) => pageid === page.id)
  // A view recorded with answer 0 matches no button, so nothing is marked as chosen for it.
  const pressed = views
    .filter(({ pageid }) => pageid === page.id)
    .map(({ answerid }) => String(answerid))
  const answers = renderCells(lesson, page, isQuestion(page) ? (attempt?.given ?? []) : pressed)
  if (!attempt) return { answers }
  // Undefined when the attempt holds answer 0, that is, when no answer of the page matched.
  const decided = page.answers.find(({ id }) => id === attempt.answerid)
  const score = attempt.correct ? 'Credit was given.' : 'No credit was given.'
  return { answers, response: responseOf(page, attempt.given, decided), score }
}

export const reportFunctions: Functions = {
  mod_lesson_get_attempts_overview: define(
    { lessonid: int, groupid: optional(int, 0) },
    (call, { lessonid, groupid }) => {
      const { lesson } = visitReports(call, lessonid)
      // Group 0 stands for everybody. An unknown group has no members, so it gives an empty report
      // and not the whole lesson.
      const members = call.state.groups.find(({ id }) => id === groupid)?.members ?? []
      const retakes = lesson.retakes.filter(({ userid }) => !groupid || members.includes(userid))
      // Without retakes there is no `data` at all, rather than figures of zero.
      if (!retakes.length) return { warnings: [] }
      const finished = retakes.filter(({ isFinished }) => isFinished)
      const scores = finished.map((retake) => scoreOf(lesson, retake).percent)
      const times = finished.map(({ starttime, lessontime }) => lessontime - starttime)
      // With nothing finished, the extremes would be infinite and the average not a number, so
      // null replaces them.
      const ifAny = (figure: number) => (finished.length ? figure : null)
      const data = {
        lessonscored: true,
        numofattempts: finished.length,
        avescore: ifAny(sum(scores) / scores.length),
        highscore: ifAny(Math.max(...scores)),
        lowscore: ifAny(Math.min(...scores)),
        avetime: ifAny(sum(times)),
        hightime: ifAny(Math.max(...times)),
        lowtime: ifAny(Math.min(...times)),
        students: [...new Set(retakes.map(({ userid }) => userid))].map((id) =>
          describeStudent(call, lesson, id),
        ),
      }
      return { data, warnings: [] }
    },
  ),

  mod_lesson_get_user_attempt: define(
    { lessonid: int, userid: int, lessonattempt: int },
    (call, { lessonid, userid, lessonattempt }) => {
      const { lesson, area } = visitReports(call, lessonid)
      // `at` also counts from the end, so -1 takes the user's last retake.
      const retake = need(retakesOf(lesson, userid).at(lessonattempt), `attempt ${lessonattempt}`)
      const { earned, total, percent } = scoreOf(lesson, retake)
      // Until the retake is finished, `completed` is -1 and there is no `gradeinfo`.
      const userstats = {
        grade: percent,
        completed: retake.isFinished ? retake.lessontime : -1,
        timetotake: retake.lessontime - retake.starttime,
        gradeinfo: retake.isFinished ? { earned, total } : undefined,
      }
      const answerpages = lesson.pages.filter(isShown).map((page) => ({
        qtype: typeNames[page.qtype],
        title: page.title,
        contents: call.text(page.contents, area('page_contents')),
        grayout: Number(!isQuestion(page)),
        answerdata: describeAnswers(lesson, page, retake),
      }))
      return { userstats, answerpages, warnings: [] }
    },
  ),
}
