/*
 * Builds the closing report of an offline retake from its grade, the progress and whether time ran
 * out. `describeEnd` gathers named values for a teacher or a student, drops the undefined ones and
 * gives the rest a message by name. The two helpers therefore switch an entry off by setting it to
 * undefined.
 */
import type { LessonRecord } from '../wire'
import { isGraded, scaledGrade } from './grade'
import { tooFewQuestionsNotice } from './messages'
import type { Grade, RetakeEnd, Setting } from './types'

/** Entries by name; one that is undefined is left out. */
type Values = Record<string, unknown>

/**
 * These entries carry data for the caller, so no text is looked up for them.
 */
const withoutMessage = ['offline', 'gradeinfo', 'progresscompleted', 'gradelesson']

/** The report at the end of a retake that was finished offline, in the shape of the site's. */
export function describeEnd(
  setting: Setting,
  grade: Grade,
  progress: number | undefined,
  outOfTime: boolean,
): RetakeEnd {
  const { lesson, access, text } = setting
  // With too few questions in a custom lesson, this notice takes the place of all results,
  // `gradelesson` included.
  const notice = !!lesson.custom && !access.canmanage && tooFewQuestionsNotice(setting, grade)
  const results = access.canmanage
    ? teacherValues(lesson)
    : { progresscompleted: progress, ...studentValues(lesson, grade, outOfTime) }
  const values: Values = {
    offline: true,
    gradeinfo: grade,
    ...(notice ? {} : { ...results, gradelesson: 1 }),
  }
  const entries = Object.entries(values)
    .filter(([, value]) => value !== undefined)
    .map(([name, value]) => {
      const message = withoutMessage.includes(name) ? '' : text(name, value)
      return [name, { name, value, message }]
    })
  return {
    data: Object.fromEntries(entries),
    messages: notice ? [{ message: notice }] : [],
  }
}

function teacherValues(lesson: LessonRecord): Values {
  return {
    displayofgrade: isGraded(lesson) || undefined,
    modattemptsnoteacher: !!lesson.modattempts || undefined,
  }
}

function studentValues(lesson: LessonRecord, grade: Grade, outOfTime: boolean): Values {
  // Without attempts there is no score to tell. A timed lesson then reports something only if time
  // ran out.
  if (!grade.attempts) {
    if (!lesson.timelimit) return { welldone: true }
    return outOfTime ? { eolstudentoutoftimenoanswers: true } : {}
  }
  const { minquestions = 0 } = lesson
  const score = { score: grade.earned, grade: grade.total }
  // The points for essays are taken out of the maximum: a total of 30 with 10 manual points leaves
  // 20.
  const essays = { tempmaxgrade: grade.total - grade.manualpoints, essayquestions: grade.nmanual }
  return {
    ...(!lesson.custom && {
      numberofpagesviewed: grade.nquestions,
      youshouldview: minquestions > grade.nquestions ? minquestions : undefined,
      numberofcorrectanswers: grade.earned,
    }),
    ...(grade.nmanual
      ? { displayscorewithessays: { ...score, ...essays } }
      : { displayscorewithoutessays: score }),
    yourcurrentgradeisoutof: isGraded(lesson) ? scaledGrade(lesson, grade) : undefined,
  }
}
