import { need, Refusal } from './refusal.ts'
import type { Course, CourseModule, SiteState, User } from './state.ts'

/** The course that is the site's start page. */
export const siteHomeId = 1

export const fullName = ({ firstname, lastname }: User) => `${firstname} ${lastname}`

export function findUser({ users }: SiteState, id: number): User {
  return need(
    users.find((user) => user.id === id && !user.isDeleted),
    `user ${id}`,
  )
}

export function findCourse({ courses }: SiteState, id: number): Course {
  return need(
    courses.find((course) => course.id === id),
    `course ${id}`,
  )
}

export function findModule({ modules }: SiteState, cmid: number): CourseModule {
  return need(
    modules.find(({ id }) => id === cmid),
    `course module ${cmid}`,
  )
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
