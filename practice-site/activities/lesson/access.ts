/*
 * Works out how a lesson stands for the caller and whether anything keeps them out. visit gathers
 * the module, the lesson and the caller's retakes, reasonsAgainst judges what it gathered, and
 * admit does both and throws the first reason as a Refusal. A visit is a snapshot: a retake that
 * is finished later doesn't move into its `finished` list.
 */
import { areaOf } from '../../areas.ts'
import { now } from '../../content/dates.ts'
import type { Call } from '../../functions/define.ts'
import { findById } from '../../records.ts'
import { Refusal } from '../../refusal.ts'
import type { SiteState } from '../../state.ts'
import { openInstance, teaches } from '../modules.ts'
import type { Lesson, Retake } from './records.ts'

export function findLesson({ lessons }: SiteState, id: number): Lesson {
  return findById(lessons, id, 'lesson')
}

/** In the order of their numbers. */
export function retakesOf({ retakes }: Lesson, userid: number): Retake[] {
  return retakes.filter((retake) => retake.userid === userid)
}

export type Visit = ReturnType<typeof visit>

/** A lesson as the caller meets it. */
export function visit(call: Call, lessonid: number) {
  const module = openInstance(call, 'lesson', lessonid)
  const lesson = findLesson(call.state, lessonid)
  const own = retakesOf(lesson, call.user.id)
  return {
    module,
    lesson,
    teaches: teaches(call, module),
    finished: own.filter(({ isFinished }) => isFinished),
    current: own.find(({ isFinished }) => !isFinished),
    area: (name: string) => areaOf('module', module.id, 'mod_lesson', name),
  }
}

/**
 * The order of the reasons matters, because admit reports only the first: deadline, password, then
 * retake. Reviewing lifts only the last of them, and a lesson without a deadline never closes.
 */
export function reasonsAgainst(
  { module, lesson, teaches, finished }: Visit,
  password?: string,
  review = false,
) {
  // Callers who teach the lesson are exempt from all of this.
  if (teaches) return []
  const reasons = {
    lessonclosed: now() > (lesson.deadline ?? Infinity) && 'This lesson has closed.',
    passwordprotectedlesson:
      !!lesson.password &&
      lesson.password !== password &&
      `${module.name} is protected by a password.`,
    noretake:
      !review &&
      !lesson.settings.retake &&
      finished.length > 0 &&
      'This lesson can be taken only once.',
  }
  return Object.entries(reasons).flatMap(([reason, message]) =>
    message ? { reason, message } : [],
  )
}

/** Refuses a caller whom anything keeps out. */
export function admit(
  call: Call,
  { lessonid, password, review }: { lessonid: number; password?: string; review?: boolean },
): Visit {
  const found = visit(call, lessonid)
  const [against] = reasonsAgainst(found, password, review)
  if (against) throw new Refusal(against.reason, against.message)
  return found
}
