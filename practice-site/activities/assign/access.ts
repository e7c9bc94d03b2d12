/*
 * Opens an assignment for a call and gathers what its functions need: the records, the caller's
 * role, and a way to reach any student's work.
 */
import type { Call } from '../../functions/define.ts'
import { Refusal } from '../../refusal.ts'
import { openInstance, teaches } from '../modules.ts'
import { findAssign, studentsOf, Work } from './records.ts'

export function openAssign(call: Call, id: number) {
  const { state } = call
  const module = openInstance(call, 'assign', id)
  const assign = findAssign(state, id)
  const isGrader = teaches(call, module)
  const workOf = (userid: number) => new Work(state, module, assign, userid)
  return {
    module,
    assign,
    isGrader,
    workOf,
    // A function, so that the whole class is only loaded for callers who need it.
    everybody: () => studentsOf(state, module).map(workOf),
    isBlind: !!assign.settings.blindmarking && !assign.settings.revealidentities,
  }
}

export function openAsGrader(call: Call, id: number) {
  const opened = openAssign(call, id)
  if (!opened.isGrader) throw new Refusal('nopermissions', 'You may not grade this assignment.')
  return opened
}
