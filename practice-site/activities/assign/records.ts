import type { AssignSettings, PluginSubtype } from '../../../src/addons/mod/assign/wire.ts'
import { areaOf } from '../../areas.ts'
import { now } from '../../content/dates.ts'
import { findById, findCourse } from '../../records.ts'
import type { CourseModule, SiteState } from '../../state.ts'

/** One attempt of a user or, with `userid` 0, of a group. */
export interface Attempt {
  id: number
  userid: number
  groupid: number
  attemptnumber: number
  status: string
  timemodified: number
  text: string
}

export interface GivenGrade {
  /** Points, or the position on the scale. */
  grade: number | null
  comment: string
  grader: number
  time: number
  workflowstate?: string
}

export interface Assign {
  /** The module's `instance`. */
  id: number
  cmid: number
  settings: AssignSettings
  /**
   * Set when a team's draft counts as submitted only once every member has submitted it: those who
   * have, by attempt id.
   */
  submittedBy?: Record<number, number[]>
  /** Files of submissions are listed without their `timemodified`, as on older sites. */
  hidesFileTimes?: boolean
  /** Oldest first. */
  submissions: Attempt[]
  /** These two by user id. */
  grades: Record<number, GivenGrade>
  extensions: Record<number, number>
}

declare module '../../state.ts' {
  interface ActivityRecords {
    assignments: Assign[]
  }
}

export const fileAreas = {
  file: ({ cmid }: Assign, { id }: Attempt) =>
    areaOf('module', cmid, `assignsubmission_file/submission_files/${id}`),
  onlinetext: ({ cmid }: Assign, { id }: Attempt) =>
    areaOf('module', cmid, `assignsubmission_onlinetext/submissions_onlinetext/${id}`),
  feedback: ({ cmid }: Assign, type: string, userid: number) =>
    areaOf('module', cmid, `assignfeedback_${type}/feedback/${userid}`),
}

export function findAssign({ assignments }: SiteState, id: number): Assign {
  return findById(assignments, id, 'assignment')
}

export function enabledPlugins({ settings }: Assign, subtype: PluginSubtype): string[] {
  return settings.configs
    .filter((each) => each.subtype === subtype && each.name === 'enabled' && each.value === '1')
    .map(({ plugin }) => plugin)
}

/** A numeric setting of a plug-in; 0 when it has none. */
export function limitOf({ settings }: Assign, name: string): number {
  return Number(settings.configs.find((each) => each.name === name)?.value ?? 0)
}

export function takesSubmissions(assign: Assign): boolean {
  return enabledPlugins(assign, 'assignsubmission').some((type) => type !== 'comments')
}

export function studentsOf(state: SiteState, { course }: CourseModule): number[] {
  const { members } = findCourse(state, course)
  return members.filter(({ role }) => role === 'student').map(({ userid }) => userid)
}

export function groupsOf(state: SiteState, { course }: CourseModule, userid: number) {
  return state.groups.filter(
    ({ courseid, members }) => courseid === course && members.includes(userid),
  )
}

/** One student's standing in an assignment. */
export class Work {
  constructor(
    private readonly state: SiteState,
    readonly module: CourseModule,
    readonly assign: Assign,
    readonly userid: number,
  ) {}

  get groups() {
    return groupsOf(this.state, this.module, this.userid)
  }

  /** The group that submits together; none unless the student is in exactly one. */
  get team() {
    const { groups } = this
    return this.assign.settings.teamsubmission && groups.length === 1 ? groups[0] : undefined
  }

  get attempts(): Attempt[] {
    const { userid, groupid } = this.#owner
    return this.assign.submissions.filter(
      (each) => each.userid === userid && each.groupid === groupid,
    )
  }

  get latest(): Attempt | undefined {
    return this.attempts.at(-1)
  }

  get grade(): GivenGrade | undefined {
    return this.assign.grades[this.userid]
  }

  get isGraded(): boolean {
    return typeof this.grade?.grade === 'number'
  }

  get gradingStatus(): string {
    if (this.assign.settings.markingworkflow) return this.grade?.workflowstate ?? 'notmarked'
    return this.isGraded ? 'graded' : 'notgraded'
  }

  get needsGrading(): boolean {
    const { latest, grade } = this
    if (latest?.status !== 'submitted') return false
    return !this.isGraded || (grade?.time ?? 0) < latest.timemodified
  }

  /** The members who have yet to submit. */
  get missingMembers(): number[] {
    const { team, latest, assign } = this
    if (!team || latest?.status === 'submitted') return []
    const done = assign.submittedBy?.[latest?.id ?? 0] ?? []
    return team.members.filter((id) => !done.includes(id))
  }

  /** Whether the student has submitted, although others of the team may still have to. */
  get hasSubmitted(): boolean {
    const isMissing = this.missingMembers.includes(this.userid)
    return this.latest?.status === 'submitted' || (!!this.team && !isMissing)
  }

  get isOpen(): boolean {
    const { settings, extensions } = this.assign
    const end = settings.cutoffdate && Math.max(settings.cutoffdate, extensions[this.userid] ?? 0)
    if (now() < settings.allowsubmissionsfromdate || (end && now() > end)) return false
    if (settings.teamsubmission && settings.preventsubmissionnotingroup && !this.team) return false
    const isFinal = settings.submissiondrafts && this.latest?.status === 'submitted'
    return takesSubmissions(this.assign) && !isFinal
  }

  addAttempt(status: string): Attempt {
    const id =
      1 +
      Math.max(0, ...this.state.assignments.flatMap((each) => each.submissions.map(({ id }) => id)))
    const attemptnumber = this.attempts.length
    const attempt = { id, ...this.#owner, attemptnumber, status, timemodified: now(), text: '' }
    this.assign.submissions.push(attempt)
    return attempt
  }

  get #owner() {
    const isTeam = this.assign.settings.teamsubmission
    return { userid: isTeam ? 0 : this.userid, groupid: this.team?.id ?? 0 }
  }
}
