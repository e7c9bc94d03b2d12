/*
 * Tells the app which modules of a course have changed since it last looked. For each module asked
 * about, changesOf gathers times by update name, and the check keeps the names whose latest time
 * is newer than the caller's. Modules that cannot be judged become warnings, so one of them does
 * not spoil the whole answer.
 */
import { activityOf } from '../activities/index.ts'
import { areaOf } from '../areas.ts'
import { filesIn } from '../files/files.ts'
import { int, list, optional, record, text } from '../parameters.ts'
import { checkMayEnter, findCourse } from '../records.ts'
import type { CourseModule } from '../state.ts'
import { define, type Call, type Functions } from './define.ts'

/** The times at which a module changed, by the name of the update; false when nobody can tell. */
function changesOf(call: Call, module: CourseModule): Record<string, number[]> | false {
  // An activity has three choices: false means its changes cannot be told, a function adds its own
  // times, and nothing at all leaves just the general ones below.
  const ownChanges = activityOf(module.modname)?.changes
  if (ownChanges === false) return false
  // A time of 0 stands for "never", so a module without a date or a completion is not reported for
  // a since of 0 or more.
  const changes: Record<string, number[]> = {
    configuration: [module.timemodified ?? 0],
    completion: [module.completed?.[call.user.id] ?? 0],
  }
  for (const file of filesIn(call.state, areaOf('module', module.id, `mod_${module.modname}`))) {
    // The fourth part of the area names the update: an area ending in a fourth part "intro" counts
    // under "introfiles". Files of the same area add their times to one list.
    const name = `${file.area.split('/')[3]}files`
    changes[name] = [...(changes[name] ?? []), file.timemodified]
  }
  // Spread last, so an activity that uses one of the names above replaces those times instead of
  // adding to them.
  return { ...changes, ...ownChanges?.(call, module) }
}

export const updateFunctions: Functions = {
  core_course_check_updates: define(
    {
      courseid: int,
      tocheck: list(record({ contextlevel: text, id: int, since: int })),
      filter: optional(list(text)),
    },
    (call, { courseid, tocheck }) => {
      checkMayEnter(findCourse(call.state, courseid), call.user)
      const instances = []
      const warnings = []
      for (const { contextlevel, id, since } of tocheck) {
        // A module of another course counts as not found, because entry was checked for this
        // course only.
        const module = call.state.modules.find((each) => each.id === id && each.course === courseid)
        const changes = module && changesOf(call, module)
        if (!changes) {
          // Tells the two failures apart: the module exists but cannot report changes, or it is
          // not in this course.
          const warningcode = module ? 'missingcallback' : 'cmidnotincourse'
          warnings.push({ item: 'module', itemid: id, warningcode, message: 'Cannot be checked.' })
          continue
        }
        // Times 500 and 900 give 900, which is kept for a since of 800 and dropped for 900, as the
        // comparison is strict. The extra 0 keeps an empty list from giving -Infinity.
        const updates = Object.entries(changes)
          .map(([name, times]) => ({ name, timeupdated: Math.max(0, ...times) }))
          .filter(({ timeupdated }) => timeupdated > since)
        if (updates.length) instances.push({ contextlevel, id, updates })
      }
      return { instances, warnings }
    },
  ),
}
