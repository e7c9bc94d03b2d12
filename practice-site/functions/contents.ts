/*
 * Describes the sections of a course with their activities, and single activities by id or by type
 * and instance. The contents request checks entry to the course, narrows modules and sections by
 * the options, drops what is hidden from non-teachers, and nests the modules in their sections.
 * The single lookups share one describing function, which also does their entry check.
 */
import type { ModuleRecord } from '../../src/core/components/course/wire.ts'
import { activityOf } from '../activities/index.ts'
import { isOpenTo } from '../activities/modules.ts'
import { areaOf, introArea } from '../areas.ts'
import { int, list, optional, record, text } from '../parameters.ts'
import { checkMayEnter, findCourse, findModule, isTeacher } from '../records.ts'
import { need } from '../refusal.ts'
import type { Course, CourseModule, Section } from '../state.ts'
import { define, type Call, type Functions } from './define.ts'

function describeModule(call: Call, module: CourseModule, withContents: boolean) {
  const { id, modname, name, intro, showsIntro, indent = 0, availabilityinfo, isHidden } = module
  const { url } = call.site
  // Decides two things below: the uservisible flag and whether contents are included. A closed
  // module is still listed, with its availability text but without contents.
  const isOpen = isOpenTo(call, module)
  // The conditional spreads leave a field out entirely where it does not apply. Contents come from
  // the handler of the activity type and are undefined for a type that has none.
  return {
    id,
    // A label is all there on the course page.
    ...(modname !== 'label' && { url: `${url}/mod/${modname}/view.php?id=${id}` }),
    name,
    instance: module.instance,
    ...(showsIntro && { description: call.text(intro, introArea(module)) }),
    visible: Number(!isHidden),
    uservisible: isOpen,
    ...(availabilityinfo && { availabilityinfo }),
    visibleoncoursepage: 1,
    modicon: `${url}/theme/image.php/kelvra/${modname}/1/icon`,
    modname,
    modplural: modname,
    indent,
    ...(withContents && isOpen && { contents: activityOf(modname)?.contents?.(call, module) }),
  }
}

function describeSection(
  call: Call,
  course: Course,
  { id, name, summary, isHidden, availabilityinfo }: Section,
  modules: ModuleRecord[] | undefined,
) {
  // The section number is the position in the course, starting at 0, not the id. A section with an
  // availability text is still returned to students, but flagged as not visible to them; teachers
  // see it as open.
  return {
    id,
    name,
    visible: Number(!isHidden),
    summary: call.text(summary, areaOf('course', course.id, 'course/section', `${id}`)),
    summaryformat: 1,
    section: course.sections.findIndex((section) => section.id === id),
    hiddenbynumsections: 0,
    uservisible: !availabilityinfo || isTeacher(course, call.user.id),
    ...(availabilityinfo && { availabilityinfo }),
    modules: modules ?? [],
  }
}

function describeModuleBasics({ state, user }: Call, module: CourseModule) {
  const course = findCourse(state, module.course)
  // Checked here so that both ways of looking up a module are covered.
  checkMayEnter(course, user)
  // Completion is sent as 2 for automatic, 1 for any other tracking and 0 for none. The grade
  // fields appear only with a maximum grade other than 0.
  const { id, modname, instance, name, section, groupmode = 0, maxgrade, completion } = module
  return {
    cm: {
      id,
      course: course.id,
      module: 0,
      name,
      modname,
      instance,
      section,
      sectionnum: course.sections.findIndex(({ id }) => id === section),
      groupmode,
      groupingid: 0,
      completion: completion === 'automatic' ? 2 : Number(!!completion),
      visible: Number(!module.isHidden),
      ...(maxgrade && { grade: maxgrade, gradepass: '0.00000', gradecat: course.id }),
      scale: module.scale,
      outcomes: module.outcomes,
      ...(module.gradingMethod && {
        advancedgrading: [{ area: 'submissions', method: module.gradingMethod }],
      }),
    },
    warnings: [],
  }
}

const optionPairs = optional(list(record({ name: text, value: text })), [])

export const contentFunctions: Functions = {
  core_course_get_contents: define(
    { courseid: int, options: optionPairs },
    (call, { courseid, options }) => {
      const course = findCourse(call.state, courseid)
      checkMayEnter(course, call.user)
      // Option values arrive as text and become numbers, so "0" switches an option off just like
      // leaving it out. A value that is not a number becomes NaN, which also counts as off.
      const { excludemodules, excludecontents, cmid, sectionid } = Object.fromEntries(
        options.map(({ name, value }) => [name, Number(value)]),
      )
      // Governs sections and modules alike: teachers get the hidden ones, flagged as not visible,
      // and others do not get them at all.
      const seesHidden = isTeacher(course, call.user.id)
      // A cmid of another course matches nothing here, which leaves no section in the answer
      // either.
      const modules = call.state.modules.filter(
        (module) => module.course === courseid && (!cmid || module.id === cmid),
      )
      // The two filters add up: sectionid keeps one section, and cmid keeps the section that holds
      // the module. If they point to different sections, the answer is empty.
      return course.sections
        .filter(({ id, isHidden }) => (!sectionid || id === sectionid) && (!isHidden || seesHidden))
        .filter(({ id }) => !cmid || modules.some(({ section }) => section === id))
        .map((section) => {
          // Excluding contents still lists the modules, while excluding modules leaves the section
          // with an empty list.
          const shown = modules
            .filter((module) => module.section === section.id && (!module.isHidden || seesHidden))
            .map((module) => describeModule(call, module, !excludecontents))
          return describeSection(call, course, section, excludemodules ? undefined : shown)
        })
    },
  ),

  core_course_get_course_module: define({ cmid: int }, (call, { cmid }) =>
    describeModuleBasics(call, findModule(call.state, cmid)),
  ),

  core_course_get_course_module_by_instance: define(
    { module: text, instance: int },
    (call, { module: modname, instance }) =>
      describeModuleBasics(
        call,
        need(
          call.state.modules.find(
            (module) => module.modname === modname && module.instance === instance,
          ),
          `${modname} ${instance}`,
        ),
      ),
  ),
}
