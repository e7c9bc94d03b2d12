/*
 * Decides what the caller may see and do in a database activity. Teaching the course overrides
 * dates, groups, approval and required entries throughout. The opening functions build on one
 * another: `openOwnEntry` calls `openEntry`, which calls `openDatabase`, so dates are checked
 * first, then visibility, then ownership. The other checks return a plain answer and leave the
 * refusing to their callers.
 */
import { now } from '../../content/dates.ts'
import type { Call } from '../../functions/define.ts'
import { findById, separateGroups } from '../../records.ts'
import { need, Refusal } from '../../refusal.ts'
import type { CourseModule } from '../../state.ts'
import { isEnrolled, openInstance, ownGroups, teaches } from '../modules.ts'
import type { Database, Entry } from './records.ts'

export function findDatabase({ state }: Call, { instance }: CourseModule): Database {
  return need(state.databases[instance], `database ${instance}`)
}

export function isAvailable(call: Call, module: CourseModule): boolean {
  // Both ends are inclusive, and a `timeavailableto` of 0 means that the database has no end.
  const { timeavailablefrom: from, timeavailableto: to } = findDatabase(call, module).settings
  return teaches(call, module) || (now() >= from && (!to || now() <= to))
}

/** Refuses a database that is closed by its dates. */
export function openDatabase(call: Call, id: number): CourseModule {
  const module = openInstance(call, 'data', id)
  if (!isAvailable(call, module)) throw new Refusal('notopenyet', 'This database is closed.')
  return module
}

/** Group 0 stands for a student's own group. */
export function mayAdd(call: Call, module: CourseModule, groupid: number): boolean {
  if (teaches(call, module)) return true
  // Without a group mode any `groupid` will do. With one, a student in group 1 may send 0 or 1,
  // but not 2.
  const isOwnGroup = !module.groupmode || !groupid || ownGroups(call, module).includes(groupid)
  return isEnrolled(call, module) && isOwnGroup && isAvailable(call, module)
}

export function mayManage(call: Call, module: CourseModule, entry: Entry): boolean {
  const { approval, manageapproved } = findDatabase(call, module).settings
  // The test of `approval` matters: where no approval is needed, entries are stored as approved
  // from the start, and would otherwise lock their authors out when `manageapproved` is off.
  const isLocked = approval && entry.approved && !manageapproved
  return teaches(call, module) || (entry.userid === call.user.id && !isLocked)
}

/** How many of `required` entries the caller has still to add. */
export function entriesLeft(call: Call, module: CourseModule, required: number): number {
  // Entries still awaiting approval count too. Of 3 required, 1 added leaves 2, and 5 added leave
  // 0, not a negative number.
  const own = call.state.dataEntries.filter(
    ({ dataid, userid }) => dataid === module.instance && userid === call.user.id,
  )
  return teaches(call, module) ? 0 : Math.max(0, required - own.length)
}

export function visibleEntries(call: Call, module: CourseModule): Entry[] {
  const all = call.state.dataEntries.filter(({ dataid }) => dataid === module.instance)
  if (teaches(call, module)) return all
  const { settings, requiredentriestoview } = findDatabase(call, module)
  const seesOthers = !entriesLeft(call, module, requiredentriestoview)
  // Entries of group 0 belong to no team, so they stay visible to students of every group.
  const groups = [0, ...ownGroups(call, module)]
  const isPublic = ({ approved, groupid }: Entry) =>
    (approved || !settings.approval) &&
    (module.groupmode !== separateGroups || groups.includes(groupid))
  // Authors see their own entries even before approval and before they have added the number
  // required to view others.
  return all.filter((entry) => entry.userid === call.user.id || (seesOthers && isPublic(entry)))
}

/** Refuses an entry that does not exist or that the caller may not see. */
export function openEntry(call: Call, id: number) {
  const entry = findById(call.state.dataEntries, id, 'entry')
  const module = openDatabase(call, entry.dataid)
  if (!visibleEntries(call, module).includes(entry)) {
    throw new Refusal('notapproved', 'You may not see this entry.')
  }
  return { entry, module }
}

export function openOwnEntry(call: Call, id: number) {
  const { entry, module } = openEntry(call, id)
  if (!mayManage(call, module, entry)) {
    throw new Refusal('noaccess', 'You may not change this entry.')
  }
  return { entry, module }
}
