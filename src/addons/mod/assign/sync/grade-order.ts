import type { WaitingGrade } from './offline'

/*
 * A grade can be for all members of a team. So the order in which a team's grades are given decides who
 * gets which.
 */

const orderOf = ({ teamGrade, timemodified }: WaitingGrade) =>
  teamGrade?.timemodified ?? timemodified

/** Waiting grades in the order in which they have to be sent. */
export function inOrder(waiting: WaitingGrade[]): WaitingGrade[] {
  return waiting.toSorted((a, b) => orderOf(a) - orderOf(b))
}

/** Grades of one team share a lane, and so are sent in order. */
export const laneOf = ({ team, isHeldBack }: WaitingGrade) => (isHeldBack ? undefined : team)

/** Whether a waiting grade has to be sent before one that is given now. */
export function mustPrecede(earlier: WaitingGrade, given: WaitingGrade): boolean {
  if (earlier.assignmentid !== given.assignmentid) return false
  const isSameMember = earlier.userid === given.userid
  if (isSameMember && earlier.attemptnumber < given.attemptnumber) return true
  if (earlier.isHeldBack) return false
  const isForOthers = (earlier.applytoall || !!earlier.teamGrade) && !given.applytoall
  return isSameMember ? isForOthers : isSameTeam(earlier, given)
}

/**
 * A new grade as it is stored beside the assignment's other ones. It takes along an earlier grade of the same
 * member for the whole team, unless the team has got another one since.
 */
export function addToWaiting(given: WaitingGrade, waiting: WaitingGrade[]): WaitingGrade {
  const earlier = waiting.find(({ userid }) => userid === given.userid)
  // The new grade gets a later time than all others, even if the device's clock was set back.
  const others = waiting.filter((each) => each !== earlier)
  const latest = Math.max(0, ...others.map(({ timemodified }) => timemodified))
  const timemodified = Math.max(given.timemodified, latest + 1)
  const alone = { ...given, timemodified, teamGrade: undefined }
  if (!earlier || given.applytoall) return alone
  const isReplaced = waiting.some(
    (other) =>
      other.applytoall && isSameTeam(other, given) && other.timemodified > orderOf(earlier),
  )
  if (isReplaced) return alone
  const teamGrade = earlier.isHeldBack ? release(earlier, given) : teamGradeOf(earlier)
  return { ...alone, teamGrade }
}

const teamGradeOf = (grade?: WaitingGrade) => (grade?.applytoall ? grade : grade?.teamGrade)

/** A team's grade that was held back, once its grader has read the new work. */
function release(heldBack: WaitingGrade, given: WaitingGrade): WaitingGrade | undefined {
  const teamGrade = teamGradeOf(heldBack)
  if (!teamGrade || !isSameTeam(teamGrade, given)) return undefined
  const { onlinetimemodified, onlinegradedat, submittedat } = given
  const base = { onlinetimemodified, onlinegradedat, submittedat }
  return { ...teamGrade, ...base, isHeldBack: false }
}

const isSameTeam = (a: WaitingGrade, b: WaitingGrade) => a.team !== undefined && a.team === b.team
