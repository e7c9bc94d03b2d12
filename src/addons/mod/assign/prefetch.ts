/*
 * Downloads an assignment for use without a connection, and tells which files, revision and time
 * the download stands for. The file list, the time and the download all start from `#read`: it
 * gives a student one entry, their own, and a grader one for each listed submission that has an id
 * and whose status, where asked for, could be read. From these entries the plug-ins of submissions
 * and feedback are asked for their files. The download queues those files while it fetches people,
 * grades and plug-in data for a limited number of students at a time, and the overview for a
 * grader.
 */
import { ignore } from '@/kernel/log'
import { ActivityPrefetch } from '@/core/components/course/activity/prefetch'
import type { Place } from '@/core/components/course/types'
import type { ContentFile } from '@/core/filepool'
import { getTimemodifiedFromFileList } from '@/core/filepool/ids'
import { mapLimited } from '@/core/util/promises'
import {
  qxaModAssignComponent,
  qxaModAssignGradingStatusNotGraded,
  studentsAtOnce,
} from './constants'
import { getParticipants } from './participants'
import { getSubmissionPluginText, withPlugins, type ShownSubmission } from './plugins/plugins'
import { countsAsGraded, isMarkedBlind, shownSubmissionOf } from './rules'
import type { Assignment, Submission, SubmissionStatus } from './wire'

/**
 * What is known of one student's work. `userId` holds a blind id where the list has no real one.
 */
interface Submitter {
  userId: number
  submission: ShownSubmission
  /** Empty when only the list was read. */
  status: SubmissionStatus
}

/** A student downloads their own submission, a grader everybody's. */
export class AssignPrefetch extends ActivityPrefetch {
  override readonly component = qxaModAssignComponent
  /**
   * The anchors make it match whole names, so `gradeitems` needs its own entry beside `grades`.
   * `.*files` takes whatever ends in "files".
   */
  override readonly updatesNames =
    /^(configuration|.*files|submissions|grades|gradeitems|outcomes|comments)$/

  protected get service() {
    return this.qx.$qxaModAssign
  }

  override isDownloadable({ site }: Place): Promise<boolean> {
    return this.service.isPrefetchEnabled(site.getId())
  }

  /** Not for a grader's download: the site's check for updates leaves out other people's submissions. */
  override async canUseCheckUpdates(at: Place): Promise<boolean> {
    const { id } = await this.#getAssignment(at)
    return !(await this.service.getSubmissions(id, { siteId: at.site.getId() })).canviewsubmissions
  }

  async getFiles(at: Place): Promise<ContentFile[]> {
    // Files of feedback are known from the status alone, so graded work needs that request.
    // Ungraded work outside a team comes from the list with an empty status and adds no such
    // files.
    const { assign, users } = await this.#read(at, 'graded')
    return this.#listFiles(at, assign, users)
  }

  /** The number of graded submissions, to notice new grades: a grader's list has no times for them. */
  override async getRevision(at: Place): Promise<string> {
    const { id } = await this.#getAssignment(at)
    const { submissions } = await this.service.getSubmissions(id, { siteId: at.site.getId() })
    return `${submissions.filter(({ gradingstatus }) => countsAsGraded(gradingstatus)).length}`
  }

  override async getTimemodified(at: Place): Promise<number> {
    // With 'nobody', a grader's users have empty statuses, so `#getTimeOf` does not ask for their
    // gradebook either. A student's own status is read all the same and brings in the time of the
    // grade.
    const { assign, users } = await this.#read(at, 'nobody')
    const times = await Promise.all(users.map((user) => this.#getTimeOf(at, user)))
    const files = await this.#listFiles(at, assign, users)
    // The latest time wins: 100 for the assignment, 150 for the files and 120 for a user give 150.
    // Without users, the assignment and its files still count.
    return Math.max(assign.timemodified, getTimemodifiedFromFileList(files), ...times)
  }

  override async invalidateModule(at: Place): Promise<void> {
    await this.service.invalidateAssignment(
      at.courseId,
      await this.#getAssignment(at),
      at.site.getId(),
    )
  }

  protected async fetch(at: Place) {
    const { $qxCourse: course, $qxGroups: groups } = this.qx
    const siteId = at.site.getId()
    const { assign, users, isGrader } = await this.#read(at, 'everybody')
    // For a grader, one student's failure must not end the download of all the others. A student
    // has just this one submission, so its failure rejects the download.
    const fetchUser = (user: Submitter) => {
      const fetching = this.#fetchUser(at, assign, user)
      return isGrader ? fetching.catch(ignore('download a submission')) : fetching
    }
    // The `await` in the first entry holds back the entries below it until the files are listed;
    // if listing fails, none of them starts. After that they run side by side, and a failure
    // without its own `catch` rejects the download.
    await Promise.all([
      this.queueFiles(at, await this.#listFiles(at, assign, users)),
      course.getModuleBasicInfo(assign.cmid, siteId).catch(ignore('read the module')),
      course
        .getModuleBasicInfoByInstance(assign.id, 'assign', siteId)
        .catch(ignore('read the module')),
      groups.activityHasGroups(assign.cmid, siteId),
      groups.getActivityAllowedGroups(assign.cmid, undefined, siteId),
      isGrader && this.#fetchOverview(at, assign).catch(ignore('download the participants')),
      mapLimited(users, studentsAtOnce, fetchUser),
    ])
  }

  /**
   * Reads the submissions. A grader's list has most of what tells the size and time of the download, so
   * `statusOf` says for which users the status is read as well. Where that fails, the user is left out.
   */
  async #read(at: Place, statusOf: 'everybody' | 'graded' | 'nobody') {
    const siteId = at.site.getId()
    const assign = await this.#getAssignment(at)
    // A user without a submission gets a placeholder from `withPlugins`, with the enabled plug-ins
    // and no `id`.
    const readUser = async (userId: number, isBlind = false): Promise<Submitter> => {
      const how = { isBlind, siteId }
      const status = await this.service.getSubmissionStatus(assign.id, userId, how)
      const submission = withPlugins(assign, shownSubmissionOf(assign, status))
      return { userId, submission, status }
    }
    const { canviewsubmissions: isGrader, submissions } = await this.service.getSubmissions(
      assign.id,
      { siteId },
    )
    // `statusOf` has no effect for a student: the status is always read, and its failure is passed
    // on to the caller, not left out.
    if (!isGrader) return { assign, isGrader, users: [await readUser(at.site.getUserId())] }
    const readListed = async (listed: Submission): Promise<Submitter | undefined> => {
      const hasUser = listed.userid > 0
      // A `userid` of 0 with a `blindid` of 7 gives 7. An entry with neither gives 0 and is
      // dropped, as there is nobody to ask for.
      const userId = hasUser ? listed.userid : (listed.blindid ?? 0)
      if (userId <= 0) return undefined
      const isUngraded = listed.gradingstatus === qxaModAssignGradingStatusNotGraded
      // The list has all of an ungraded submission, but for the files of a team: only the status has those.
      const isListedWhole = isUngraded && !assign.teamsubmission
      // The empty status has no `feedback`, which the methods below take as no feedback files, no
      // grade time and no gradebook to read.
      if (statusOf === 'nobody' || (statusOf === 'graded' && isListedWhole)) {
        return { userId, submission: withPlugins(assign, listed), status: {} }
      }
      // The service must be told when the id is a blind one, which it also is when the entry
      // merely lacks a real user.
      const reading = readUser(userId, isMarkedBlind(assign) || !hasUser)
      return reading.catch(ignore('read a status'))
    }
    const users = await mapLimited(submissions, studentsAtOnce, readListed)
    // Takes out both the entries without an id and those whose status could not be read.
    return { assign, isGrader, users: users.filter((user) => !!user) }
  }

  async #listFiles(
    { module, site }: Place,
    assign: Assignment,
    users: Submitter[],
  ): Promise<ContentFile[]> {
    const { $qxaModAssignSubmissionDelegate: submitted, $qxaModAssignFeedbackDelegate: given } =
      this.qx
    const siteId = site.getId()
    // Submission plug-ins are given the submission, feedback plug-ins the whole status. All of
    // these requests start at once, and one that rejects makes the whole list fail.
    const lists = users.flatMap(({ submission, status }) => [
      ...submission.plugins.map((plugin) =>
        submitted.getPluginFiles(assign, submission, plugin, siteId),
      ),
      ...(status.feedback?.plugins ?? []).map((plugin) =>
        given.getPluginFiles(assign, status, plugin, siteId),
      ),
    ])
    const ofUsers = (await Promise.all(lists)).flat()
    return [
      ...(assign.introattachments ?? []),
      ...this.getIntroFilesFromInstance(module, assign),
      ...ofUsers,
    ]
  }

  async #getTimeOf(at: Place, { userId, submission, status }: Submitter): Promise<number> {
    const { feedback } = status
    // Without feedback the gradebook is not asked. A gradebook that cannot be read leaves the
    // other two times to decide.
    const items = feedback
      ? await this.#getGradeItems(at, userId).catch(ignore('read the gradebook'))
      : undefined
    // Missing times count as 0. A submission of 100, feedback of 250 and grade items of 240 and
    // none give 250.
    return Math.max(
      submission.timemodified ?? 0,
      feedback?.gradeddate ?? 0,
      ...(items ?? []).map(({ gradedategraded }) => gradedategraded ?? 0),
    )
  }

  async #fetchUser(at: Place, assign: Assignment, { userId, submission, status }: Submitter) {
    const { $qxaModAssignSubmissionDelegate: submitted, $qxaModAssignFeedbackDelegate: given } =
      this.qx
    const siteId = at.site.getId()
    // Tells whose work this is, not which role the user has: for their own entry in the list, a
    // grader counts as a student here.
    const isGrader = userId !== at.site.getUserId()
    const { lastattempt, feedback } = status
    const people = [
      // Not `submission.userid`, which is 0 in a team's submission.
      userId,
      feedback?.grade?.grader,
      ...(lastattempt?.submissiongroupmemberswhoneedtosubmit ?? []),
    ]
    // A blind grader is shown nobody but the other graders.
    const isBlind = isMarkedBlind(assign) && isGrader
    // The ids may still hold `undefined`, for work without a grader, and are filtered before
    // people are fetched.
    const shown = isBlind ? [feedback?.grade?.grader] : people
    const plugins = [...submission.plugins, ...(feedback?.plugins ?? [])]
    const texts = plugins.flatMap(({ editorfields = [] }) => editorfields.map(({ text }) => text))
    // True once a feedback plug-in has a text that is not empty; otherwise the second request for
    // the status is spared.
    const hasComment = feedback?.plugins?.some((plugin) => getSubmissionPluginText(plugin))
    // Apart from the gradebook's, a failure here rejects, and `fetch` decides whether that
    // matters. A placeholder submission has no `id`, so its plug-ins are not prefetched, while
    // those of the feedback are.
    await Promise.all([
      // The unfiltered text, for the editor of the comment.
      isGrader &&
        hasComment &&
        this.service.getSubmissionStatus(assign.id, userId, { siteId, filter: false }),
      this.queueFilesOfTexts(at, texts),
      this.fetchPeople(
        at,
        shown.filter((id = 0) => id > 0).map((userid) => ({ userid })),
      ),
      // Also for ungraded work, whose grading form needs it offline. A course may hide its gradebook.
      this.#getGradeItems(at, userId).catch(ignore('read the gradebook')),
      ...(submission.id ? submission.plugins : []).map((plugin) =>
        submitted.prefetch(assign, submission, plugin, siteId),
      ),
      ...(feedback?.plugins ?? []).map((plugin) => given.prefetch(assign, status, plugin, siteId)),
    ])
  }

  /** What the grader's summary and list show. */
  async #fetchOverview(at: Place, assign: Assignment) {
    const siteId = at.site.getId()
    // The participants must stay first, since the destructuring takes the first result. The
    // mappings of blind ids are requested just while identities are hidden, and the status is
    // asked for without a user. If one request fails, no pictures are fetched.
    const [participants] = await Promise.all([
      getParticipants(this.qx, assign, siteId),
      isMarkedBlind(assign) && this.service.getAssignmentUserMappings(assign.id, { siteId }),
      this.service.getSubmissionStatus(assign.id, undefined, { siteId }),
    ])
    await this.fetchPeople(
      at,
      participants.map(({ profileimageurl }) => ({ picture: profileimageurl })),
    )
  }

  /**
   * Rejects when the gradebook cannot be read, so both callers add a `catch` of their own.
   */
  #getGradeItems({ module, courseId, site }: Place, userId: number) {
    return this.qx.$qxGrades.getGradeModuleItems(
      courseId,
      module.id,
      userId,
      undefined,
      site.getId(),
    )
  }

  /**
   * Finds the assignment by course and module. The requests for submissions and statuses take the
   * `id` of the result, not the module's.
   */
  #getAssignment({ module, courseId, site }: Place) {
    return this.service.getAssignment(courseId, module.id, { siteId: site.getId() })
  }
}

/**
 * Adds the handler's type to the services, so that looking it up by this name is typed. It creates
 * no instance.
 */
declare module '@/kernel/services' {
  interface Services {
    $qxaModAssignPrefetchHandler: AssignPrefetch
  }
}
