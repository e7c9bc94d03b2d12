import type { ModuleContent } from '../../src/core/components/course/wire.ts'
import { areaOf, introArea } from '../areas.ts'
import { now } from '../content/dates.ts'
import { describeFile, filesIn } from '../files/files.ts'
import { define, type Call } from '../functions/define.ts'
import { int, list, optional } from '../parameters.ts'
import { checkMayEnter, findCourse, isMember, isTeacher, mayEnter } from '../records.ts'
import { need, Refusal } from '../refusal.ts'
import type { CourseModule } from '../state.ts'

/** Whether the caller may use a module: hidden and restricted ones are for their teachers. */
export function isOpenTo({ state, user }: Call, module: CourseModule): boolean {
  const course = findCourse(state, module.course)
  const section = course.sections.find(({ id }) => id === module.section)
  const isClosed = [module, section].some((part) => part?.isHidden || part?.availabilityinfo)
  return mayEnter(course, user.id) && (!isClosed || isTeacher(course, user.id))
}

export function teaches({ state, user }: Call, module: CourseModule): boolean {
  return isTeacher(findCourse(state, module.course), user.id)
}

export function isEnrolled({ state, user }: Call, module: CourseModule): boolean {
  return isMember(findCourse(state, module.course), user.id)
}

export function ownGroups({ state, user }: Call, module: CourseModule): number[] {
  return state.groups
    .filter(({ courseid, members }) => courseid === module.course && members.includes(user.id))
    .map(({ id }) => id)
}

/** The module of an activity's own id. Refuses one that does not exist or is closed to the caller. */
export function openInstance(call: Call, type: string, instance: number): CourseModule {
  const module = need(
    call.state.modules.find((each) => each.modname === type && each.instance === instance),
    `${type} ${instance}`,
  )
  checkMayEnter(findCourse(call.state, module.course), call.user)
  if (!isOpenTo(call, module)) throw new Refusal('requireloginerror', 'Activity is hidden.')
  return module
}

/** The fields that the record of every activity begins with. */
export function describeInstance(call: Call, module: CourseModule) {
  const area = introArea(module)
  return {
    id: module.instance,
    coursemodule: module.id,
    course: module.course,
    name: module.name,
    intro: call.text(module.intro, area),
    introformat: 1,
    introfiles: filesIn(call.state, area).map((file) => describeFile(call.site, file)),
    timemodified: module.timemodified ?? 0,
    visible: Number(!module.isHidden),
    groupmode: module.groupmode ?? 0,
    groupingid: 0,
  }
}

/** For a list of another shape than `defineList` gives; `answer` gets the modules that the caller may use. */
export function defineByCourses<A>(
  type: string,
  answer: (call: Call, modules: CourseModule[]) => A,
) {
  return define({ courseids: optional(list(int), []) }, (call, { courseids }) => {
    const modules = call.state.modules
      .filter(({ modname }) => modname === type)
      .filter(({ course }) => !courseids.length || courseids.includes(course))
    return answer(
      call,
      modules.filter((module) => isOpenTo(call, module)),
    )
  })
}

/** A function such as `mod_page_get_pages_by_courses`, which lists the activities' records in `field`. */
export function defineList<Field extends string, R>(
  type: string,
  field: Field,
  describe: (call: Call, module: CourseModule) => R,
) {
  return defineByCourses(type, (call, modules) => {
    const records = { [field]: modules.map((module) => describe(call, module)) }
    return { ...(records as Record<Field, R[]>), warnings: [] }
  })
}

/** A function such as `mod_page_view_page`, whose one parameter is the activity's own id. */
export function defineView(type: string, parameter: string) {
  return define({ [parameter]: int }, (call, parameters) => {
    reportView(call, openInstance(call, type, parameters[parameter]))
    return { status: true, warnings: [] }
  })
}

export function reportView(call: Call, module: CourseModule) {
  if (module.completesOnView) complete(module, call.user.id)
}

/** Meets a module's automatic completion, as after a submission or a grade. */
export function complete(module: CourseModule, userid: number) {
  if (module.completion !== 'automatic') return
  module.completed = { [userid]: now(), ...module.completed }
}

/** The files of one of a module's areas as entries of its `contents`. */
export function fileContents(
  call: Call,
  module: CourseModule,
  fileArea = 'content',
): ModuleContent[] {
  const area = areaOf('module', module.id, `mod_${module.modname}`, fileArea)
  return filesIn(call.state, area).map((file) => ({
    type: 'file',
    ...describeFile(call.site, file, '?forcedownload=1'),
    timecreated: file.timemodified,
    author: file.author ?? null,
  }))
}

/** The first entry of the `contents` of a module with a table of contents. */
export function structureContent({ structure }: CourseModule): ModuleContent {
  return { type: 'content', filename: 'structure', filepath: '/', content: structure }
}
