import type { SiteState } from '../state.ts'
import { functionsOff, gone, spell } from './oddities.ts'

/** Makes a site as odd as a real one may be. Its answers change on their way out, in `answers.ts`. */
export function makeOdd(state: SiteState): SiteState {
  Object.assign(state.settings, { isOdd: true, functionsOff })
  const left = state.users.filter(({ username }) => gone.includes(username))
  for (const user of left) user.isDeleted = true
  for (const course of state.courses) {
    course.fullname = spell(course.fullname)
    course.members = course.members.filter(({ userid }) => !left.some(({ id }) => id === userid))
  }
  const sections = state.courses.flatMap((course) => course.sections)
  for (const named of [...state.categories, ...sections, ...state.modules, ...state.groups]) {
    named.name = spell(named.name)
  }
  return state
}
