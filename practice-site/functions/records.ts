/*
 * Finds users, courses and modules in the site state and answers simple questions about them. The
 * find functions pass their result through need with a label naming the record, so callers can use
 * what they get without testing for undefined.
 */
import { areaOf, filesIn, fileUrl, mayEnter } from '../files.ts'
import { need, Refusal } from '../refusal.ts'
import type { PracticeSite } from '../site.ts'
import type { Course, CourseModule, SiteState, User } from '../state.ts'

export const fullName = ({ firstname, lastname }: User) => `${firstname} ${lastname}`

export function pictureOf(site: PracticeSite, { id }: User): string {
  // Only the first file in the icon area counts. A user without one gets the theme's default
  // picture, so the result is a usable address either way.
  const [picture] = filesIn(site.state, areaOf('user', id, 'user/icon'))
  return picture ? fileUrl(site, picture) : `${site.url}/theme/image.php/kelvra/core/1/u/f1`
}

/**
 * A deleted user stays in the list but is treated here like an id that does not exist.
 */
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

/**
 * One matching entry with the teacher role is enough, so somebody listed under several roles still
 * counts as a teacher.
 */
export function isTeacher({ members }: Course, { id }: User): boolean {
  return members.some(({ userid, role }) => userid === id && role === 'teacher')
}

export function checkMayEnter(course: Course, user: User) {
  if (!mayEnter(course, user)) {
    throw new Refusal('requireloginerror', `You are not enrolled in “${course.fullname}”.`)
  }
}
