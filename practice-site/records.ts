import { need, Refusal } from './refusal.ts'
import type { Course, CourseModule, SiteState, User } from './state.ts'

/** The course that is the site's start page. */
export const siteHomeId = 1

/** The values of a module's `groupmode` besides 0, which is no groups. */
export const separateGroups = 1
export const visibleGroups = 2

export const fullName = ({ firstname, lastname }: User) => `${firstname} ${lastname}`

/** Refuses when no record has the id; `kind` names the record in that message. */
export function findById<T extends { id: number }>(records: T[], id: number, kind: string): T {
  return need(
    records.find((record) => record.id === id),
    `${kind} ${id}`,
  )
}

export function nextId(records: { id: number }[]): number {
  return Math.max(0, ...records.map(({ id }) => id)) + 1
}

/** Pages count from 0. */
export function pageOf<T>(all: T[], page: number, size: number): T[] {
  return all.slice(page * size, (page + 1) * size)
}

export function findUser({ users }: SiteState, id: number): User {
  return need(
    users.find((user) => user.id === id && !user.isDeleted),
    `user ${id}`,
  )
}

/** Those who have left, too: their work stays. */
export function findAuthor({ users }: SiteState, id: number): User {
  return findById(users, id, 'user')
}

export function findCourse({ courses }: SiteState, id: number): Course {
  return findById(courses, id, 'course')
}

export function findModule({ modules }: SiteState, cmid: number): CourseModule {
  return findById(modules, cmid, 'course module')
}

export function isMember({ members }: Course, userid: number): boolean {
  return members.some((member) => member.userid === userid)
}

export function isTeacher({ members }: Course, userid: number): boolean {
  return members.some((member) => member.userid === userid && member.role === 'teacher')
}

export function mayEnter(course: Course, userid: number): boolean {
  return course.id === siteHomeId || !!course.guestAccess || isMember(course, userid)
}

export function checkMayEnter(course: Course, { id }: User) {
  if (!mayEnter(course, id)) {
    throw new Refusal('requireloginerror', `You are not enrolled in “${course.fullname}”.`)
  }
}

/** Members see their own progress in a course; its teachers see everybody's. */
export function checkMaySeeProgress(course: Course, viewer: User, userid: number) {
  if (userid === viewer.id ? !isMember(course, userid) : !isTeacher(course, viewer.id)) {
    throw new Refusal('nopermissions', 'You may not see the progress of this user.')
  }
}
