/*
 * Reports completion per activity and lets users tick activities off by hand. Both sides share a
 * map on each module from user id to completion time, in which a missing entry means not
 * completed.
 */
import { now } from '../content/dates.ts'
import { flag, int } from '../parameters.ts'
import { findModule } from '../records.ts'
import { Refusal } from '../refusal.ts'
import { define, type Functions } from './define.ts'

/**
 * Activities without completion tracking are left out of the statuses. Tracking is 2 for automatic
 * and 1 for manual.
 */
export const completionFunctions: Functions = {
  core_completion_get_activities_completion_status: define(
    { courseid: int, userid: int },
    ({ state }, { courseid, userid }) => ({
      statuses: state.modules
        .filter(({ course, completion }) => course === courseid && completion)
        .map(({ id, modname, instance, completion, completed }) => ({
          cmid: id,
          modname,
          instance,
          state: Number(!!completed?.[userid]),
          timecompleted: completed?.[userid] ?? 0,
          tracking: completion === 'automatic' ? 2 : 1,
        })),
      warnings: [],
    }),
  ),

  core_completion_update_activity_completion_status_manually: define(
    { cmid: int, completed: flag },
    ({ state, user }, { cmid, completed }) => {
      const module = findModule(state, cmid)
      // Automatic completion must not be overridden by hand.
      if (module.completion !== 'manual') {
        throw new Refusal('cannotmanualctrack', 'This activity cannot be completed by hand.')
      }
      // The map is created on first use, as modules can start without one.
      module.completed ??= {}
      if (completed) module.completed[user.id] = now()
      else delete module.completed[user.id]
      return { status: true, warnings: [] }
    },
  ),
}
