/*
 * Caches what the site says about assignments, submissions, statuses and participants, and sends
 * submissions and grades straight to it. Reads take their cache keys from `cacheKeys` or
 * `listKeyOf`, and the invalidating methods rebuild the same keys or a common prefix of them, so a
 * changed key must change for both. Writes that answer with warnings pass through `checkWarnings`,
 * which treats a non-empty list as a refusal. A grade goes out by one of two functions, depending
 * on what the site offers.
 */
import { ignore } from '@/kernel/log'
import { ActivityService, type Reading } from '@/core/components/course/activity/service'
import { failWrite, refuseWrite } from '@/core/util/failures'
import { param } from '@/core/util/form'
import { allPromises } from '@/core/util/promises'
import { withNumbers } from '@/core/util/records'
import { qxaModAssignComponent } from './constants'
import { withFileTimes, withFileTimesOfAll } from './file-times'
import type { GradingValues } from './sync/offline'
import type { PluginData } from './plugins/plugins'
import type { Assignment, Participant, Submission, SubmissionStatus } from './wire'

/**
 * The checks of what a site offers and the calls themselves share these names, so the two cannot
 * drift apart.
 */
const statusFunction = 'mod_assign_get_submission_status'
const gradingFormFunction = 'mod_assign_submit_grading_form'
const saveGradeFunction = 'mod_assign_save_grade'
/**
 * `getSubmissions` turns this code into `canviewsubmissions: false` instead of a failure.
 */
const noAccessWarning = 1

const cacheKeys = {
  mappings: (assignId: number) => `qxaModAssign:usermappings:${assignId}`,
  /** The key of the list of submissions, and the start of the keys of every participant's status. */
  submissions: (assignId: number) => `qxaModAssign:submissions:${assignId}`,
  // For assignment 7 and user 42 marked blind this gives `qxaModAssign:submissions:7:42:1`, and
  // without the mark it ends in `:0`.
  status: (assignId: number, userId: number, isBlind = false) =>
    `${cacheKeys.submissions(assignId)}:${userId}:${Number(isBlind)}`,
  // The group's id is appended to this. The closing colon keeps the prefix of assignment 1 from
  // matching assignment 12 too.
  participants: (assignId: number) => `qxaModAssign:participants:${assignId}:`,
}

/**
 * `getSubmissionStatus` takes these two options out before it hands the rest to `read`.
 */
interface StatusReading extends Reading {
  /** Whether the assignment is marked blind: such a status is cached under a key of its own. */
  isBlind?: boolean
  /** Asks the site even if the cache is fresh: another device may have sent work. The screen then updates. */
  isOpening?: boolean
}

/** Talks to the site about assignments. Screens save through `$qxaModAssignSync`, which can wait. */
export class Assign extends ActivityService<Assignment> {
  readonly component = qxaModAssignComponent
  protected override readonly contributesTo = ['grades', 'completion', 'timeline']
  protected override readonly needs = ['mod_assign_get_assignments', 'mod_assign_get_submissions']
  protected override readonly times = ['allowsubmissionsfromdate', 'duedate', 'cutoffdate']

  isPrefetchEnabled(siteId?: string): Promise<boolean> {
    return this.offers([...this.needs, statusFunction], siteId)
  }

  isSaveAndSubmitSupported(siteId?: string): Promise<boolean> {
    const needs = [statusFunction, 'mod_assign_save_submission', 'mod_assign_submit_for_grading']
    // A failed lookup counts as unsupported here, while `isPrefetchEnabled` passes its failure on.
    return this.offers(needs, siteId).catch(ignore('look up what the site offers', () => false))
  }

  /**
   * Either function is enough, because `submitGradingFormOnline` falls back from the grading form
   * to the plain grade.
   */
  async isGradingEnabled(siteId?: string): Promise<boolean> {
    return (await this.isOutcomesEditEnabled(siteId)) || this.offers([saveGradeFunction], siteId)
  }

  isOutcomesEditEnabled(siteId?: string): Promise<boolean> {
    return this.offers([gradingFormFunction], siteId)
  }

  /**
   * Looks the assignment up by its `cmid`. That is a different number from the `id` that
   * `getAssignmentById` and the cache keys for submissions use.
   */
  getAssignment(courseId: number, cmId: number, how?: Reading): Promise<Assignment> {
    return this.find(courseId, 'cmid', cmId, how)
  }

  getAssignmentById(courseId: number, id: number, how?: Reading): Promise<Assignment> {
    return this.find(courseId, 'id', id, how)
  }

  /** The blind ids by user id. */
  async getAssignmentUserMappings(assignId: number, how?: Reading): Promise<Map<number, number>> {
    const data = { assignmentids: [assignId] }
    const key = cacheKeys.mappings(assignId)
    const method = 'mod_assign_get_user_mappings'
    const assignments = await this.readMember(method, 'assignments', data, key, how)
    const found = assignments.find(({ assignmentid }) => Number(assignmentid) === assignId)
    // A mapping `{ id: 5, userid: 42 }` becomes the entry 42 → 5. If the answer lacks the
    // assignment this rejects, so callers can tell that from an empty map.
    return found ? new Map(found.mappings.map(({ id, userid }) => [userid, id])) : Promise.reject()
  }

  async getSubmissions(
    assignId: number,
    how?: Reading,
  ): Promise<{ canviewsubmissions: boolean; submissions: Submission[] }> {
    const data = { assignmentids: [assignId] }
    const key = cacheKeys.submissions(assignId)
    const method = 'mod_assign_get_submissions'
    const { assignments, warnings } = await this.read(method, data, key, how)
    // This must come before the check for an assignment, or a lack of access could end as a
    // rejection. Only the first warning counts. `Number` accepts the code as `1` or `'1'`, and a
    // missing one becomes `NaN`, which equals nothing.
    if (Number(warnings?.[0]?.warningcode) === noAccessWarning) {
      return { canviewsubmissions: false, submissions: [] }
    }
    const [first] = assignments ?? []
    // Without an assignment and without the access warning there is nothing to tell the caller, so
    // this rejects rather than pretend that the list is empty.
    if (!first) return Promise.reject()
    return { canviewsubmissions: true, submissions: first.submissions.map(withFileTimes) }
  }

  /** A user's status, by default the signed-in one's. */
  async getSubmissionStatus(
    assignid: number,
    userid = 0,
    { isBlind, isOpening, ...how }: StatusReading = {},
  ): Promise<SubmissionStatus> {
    const site = await this.site(how.siteId)
    const isOwn = !userid || userid === site.getUserId()
    // User 0 is cached under the signed-in user's id, so for user 42 the ids 0 and 42 share the
    // key ending in `:42:0`. `isBlind` has no effect on the key when the id is 0.
    const key = userid
      ? cacheKeys.status(assignid, userid, isBlind)
      : cacheKeys.status(assignid, site.getUserId())
    // Unfiltered texts get the key with `:written` added, which keeps them apart from the filtered
    // ones. `shutsOut` gives `false` for another user. For the own status it gives `true` if
    // editing is forbidden and, on opening, a string with the submission's time, such as `sent
    // 1700000000`. A status without `lastattempt` does not count as forbidding.
    const preSets = {
      // Unfiltered texts are otherwise not cached. Here they are, since graders also edit comments offline.
      ...(how.filter === false && { cacheKey: `${key}:written`, saveToCache: true }),
      getCacheUsingCacheKey: true,
      // Asks the site again if a cached status forbids editing. Nobody edits another user's submission here.
      shutsOut: ({ lastattempt }: SubmissionStatus) =>
        isOwn &&
        (lastattempt?.canedit === false ||
          (!!isOpening && `sent ${lastattempt?.submission?.timemodified}`)),
    }
    const status = await this.read(statusFunction, { assignid, userid }, key, how, preSets)
    // A status without `lastattempt` stays without one, so callers must allow for `undefined`.
    const lastattempt = status.lastattempt && withNumbers(status.lastattempt, 'extensionduedate')
    return withFileTimesOfAll({ ...status, lastattempt })
  }

  /**
   * Group 0 is the default and has a key of its own, like any other group. Rejects before any
   * reading if the site lacks the function.
   */
  async listParticipants(assignid: number, groupid = 0, how?: Reading): Promise<Participant[]> {
    const method = 'mod_assign_list_participants'
    if (!(await this.offers([method], how?.siteId))) return Promise.reject()
    return this.read(
      method,
      { assignid, groupid, filter: '' },
      cacheKeys.participants(assignid) + groupid,
      how,
    )
  }

  /**
   * An empty list of warnings is the site's consent. With any warning the work must not be taken
   * as saved.
   */
  async saveSubmissionOnline(assignmentid: number, plugindata: PluginData, siteId?: string) {
    return checkWarnings(
      await this.write('mod_assign_save_submission', { assignmentid, plugindata }, siteId),
    )
  }

  async submitForGradingOnline(assignmentid: number, acceptStatement: boolean, siteId?: string) {
    const data = { assignmentid, acceptsubmissionstatement: Number(acceptStatement) }
    return checkWarnings(await this.write('mod_assign_submit_for_grading', data, siteId))
  }

  /** Sends a grade, but without its outcomes if the site lacks the function for grading forms. */
  async submitGradingFormOnline(values: GradingValues, siteId?: string): Promise<void> {
    // The site is resolved once, so that the check of its functions and the write concern the same
    // one.
    const site = await this.site(siteId)
    const { assignmentid, userid, plugindata } = values
    if (site.wsAvailable(gradingFormFunction)) {
      const data = { assignmentid, userid, jsonformdata: encodeGradingForm(values) }
      return checkWarnings(await this.write(gradingFormFunction, data, site.getId()))
    }
    if (!site.wsAvailable(saveGradeFunction)) return Promise.reject()
    // The plug-in data stays an object of its own here, whereas `encodeGradingForm` merges it with
    // the other fields.
    const data = { assignmentid, userid, ...gradeFields(values), plugindata }
    // This call bypasses `this.write`, so it passes `changes` and handles failure itself.
    const preSets = { responseExpected: false, changes: this.changes }
    const answer = await site.write(saveGradeFunction, data, preSets).catch(failWrite)
    // The site answers this call with nothing. Anything else comes from a gateway, and confirms nothing.
    if (Object.keys(answer as object).length) return failWrite(undefined)
  }

  logView(assignid: number): Promise<unknown> {
    return this.report('mod_assign_view_assign', { assignid })
  }

  logSubmissionView(assignid: number): Promise<unknown> {
    return this.report('mod_assign_view_submission_status', { assignid })
  }

  logGradingView(assignid: number): Promise<unknown> {
    return this.report('mod_assign_view_grading_table', { assignid })
  }

  /**
   * Drops the course's whole list, since a single assignment has no key of its own in it.
   */
  invalidateAssignmentData(courseId: number, siteId?: string): Promise<void> {
    return this.invalidate([this.listKeyOf(courseId)], siteId)
  }

  invalidateAssignmentUserMappingsData(assignId: number, siteId?: string): Promise<void> {
    return this.invalidate([cacheKeys.mappings(assignId)], siteId)
  }

  /** Invalidates the list of submissions and the status of every participant. */
  invalidateAllSubmissionData(assignId: number, siteId?: string): Promise<void> {
    return this.invalidatePrefix(cacheKeys.submissions(assignId), siteId)
  }

  invalidateListParticipantsData(assignId: number, siteId?: string): Promise<void> {
    return this.invalidatePrefix(cacheKeys.participants(assignId), siteId)
  }

  /** Invalidates the course's assignments and grades and, given one assignment, all that is known of it. */
  invalidateAssignment(courseId: number, assign?: Assignment, siteId?: string): Promise<void> {
    const { $qxComments: comments, $qxCourse: course, $qxGrades: grades } = this.qx
    // Comments and the module are found by `cmid`, the assignment's own caches by `id`. Without an
    // assignment this is `undefined`, and only the course's list and grades are invalidated below.
    const ofAssignment = assign && [
      this.invalidateAllSubmissionData(assign.id, siteId),
      this.invalidateAssignmentUserMappingsData(assign.id, siteId),
      this.invalidateListParticipantsData(assign.id, siteId),
      comments.invalidateCommentsByInstance('module', assign.cmid, siteId),
      course.invalidateModule(assign.cmid, siteId),
    ]
    return allPromises([
      this.invalidateAssignmentData(courseId, siteId),
      grades.invalidateGradeCourseItems(courseId, siteId),
      ...(ofAssignment ?? []),
    ])
  }

  protected async invalidateAnswers(moduleId: number, courseId: number, siteId: string) {
    let assign: Assignment | undefined
    try {
      // The lookup has to come first: the keys need the assignment's `id`, and only its module's
      // id is given.
      assign = await this.getAssignment(courseId, moduleId, { siteId })
    } finally {
      // Runs even if the lookup failed, then with `assign` undefined, so the course's data is
      // still invalidated. The lookup's error reaches the caller afterwards.
      await this.invalidateAssignment(courseId, assign, siteId)
    }
  }

  protected override listKeyOf(courseId: number): string {
    return `qxaModAssign:assignment:${courseId}`
  }

  protected async list(courseId: number, how?: Reading) {
    // One course is asked for, so only the first is read. An answer without courses gives
    // `undefined`.
    const courses = await this.readList('mod_assign_get_assignments', 'courses', courseId, how)
    return courses[0]?.assignments
  }
}

async function checkWarnings(warnings: { message?: string }[]): Promise<void> {
  // Only the first warning's message is passed on.
  if (warnings.length) await refuseWrite(warnings[0].message)
}

/**
 * Shared by both ways of sending a grade, so that they agree on the fields. Flags go out as 0 or
 * 1.
 */
function gradeFields({
  grade,
  attemptnumber,
  addattempt,
  workflowstate,
  applytoall,
}: GradingValues) {
  return {
    grade,
    attemptnumber,
    addattempt: Number(addattempt),
    workflowstate,
    applytoall: Number(applytoall),
  }
}

/** Encodes a grade as the site takes it: as a query string inside a JSON string. */
export function encodeGradingForm(values: GradingValues): string {
  // Position 2 for item 3 of user 42 becomes `outcome_3[42]: 2`.
  const outcomes = Object.entries(values.outcomes).map(([itemNumber, position]) => [
    `outcome_${itemNumber}[${values.userid}]`,
    position,
  ])
  // Later spreads win, so plug-in data would replace a grade field or outcome of the same name.
  return JSON.stringify(
    param({ ...gradeFields(values), ...Object.fromEntries(outcomes), ...values.plugindata }),
  )
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModAssign: Assign
  }
}
