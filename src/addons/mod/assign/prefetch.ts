import { ignore } from '@/kernel/log'
import { ActivityPrefetch } from '@/core/components/course/activity/prefetch'
import type { Place } from '@/core/components/course/types'
import type { ContentFile } from '@/core/filepool'
import { getTimemodifiedFromFileList } from '@/core/filepool/ids'
import { mapLimited } from '@/core/util/promises'
import { qxaModAssignComponent, studentsAtOnce } from './constants'
import { getParticipants, getSubmissionsUserData } from './participants'
import { withPlugins } from './plugins/plugins'
import { getSubmissionObjectFromAttempt, isMarkedBlind } from './rules'
import type { Assignment, SubmissionStatus } from './wire'

interface UserStatus {
  userId: number
  status: SubmissionStatus
}

/** A student downloads their own submission, a grader everybody's. */
export class AssignPrefetch extends ActivityPrefetch {
  override readonly component = qxaModAssignComponent
  override readonly updatesNames =
    /^(configuration|.*files|submissions|grades|gradeitems|outcomes|comments)$/

  protected get service() {
    return this.qx.$qxaModAssign
  }

  override isDownloadable({ site }: Place): Promise<boolean> {
    return this.service.isPrefetchEnabled(site.getId())
  }

  /** The site's check does not tell a grader of other people's submissions. */
  override async canUseCheckUpdates(at: Place): Promise<boolean> {
    const { id } = await this.#getAssignment(at)
    return !(await this.service.getSubmissions(id, { siteId: at.site.getId() })).canviewsubmissions
  }

  async getFiles(at: Place): Promise<ContentFile[]> {
    const { assign, users } = await this.#read(at)
    return this.#listFiles(at, assign, users)
  }

  override async getRevision(): Promise<string> {
    return '0'
  }

  override async getTimemodified(at: Place): Promise<number> {
    const { assign, users } = await this.#read(at)
    const times = await mapLimited(users, studentsAtOnce, (user) =>
      this.#getTimeOf(at, assign, user),
    )
    const files = await this.#listFiles(at, assign, users)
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
    const { assign, users, isGrader } = await this.#read(at)
    const fetchUser = (user: UserStatus) => {
      const fetching = this.#fetchUser(at, assign, user)
      return isGrader ? fetching.catch(ignore('download a submission')) : fetching
    }
    await Promise.all([
      this.queueFiles(at, await this.#listFiles(at, assign, users)),
      course.getModuleBasicInfo(assign.cmid, siteId),
      course.getModuleBasicInfoByInstance(assign.id, 'assign', siteId),
      groups.activityHasGroups(assign.cmid, siteId),
      groups.getActivityAllowedGroups(assign.cmid, undefined, siteId),
      isGrader && this.#fetchOverview(at, assign).catch(ignore('download the participants')),
      mapLimited(users, studentsAtOnce, fetchUser),
    ])
  }

  /** A grader's download leaves out a user whose status cannot be read. */
  async #read(at: Place) {
    const siteId = at.site.getId()
    const assign = await this.#getAssignment(at)
    const readUser = async (userId: number, isBlind = false): Promise<UserStatus> => ({
      userId,
      status: await this.service.getSubmissionStatus(assign.id, userId, { isBlind, siteId }),
    })
    const { canviewsubmissions: isGrader, submissions } = await this.service.getSubmissions(
      assign.id,
      { siteId },
    )
    if (!isGrader) return { assign, isGrader, users: [await readUser(at.site.getUserId())] }
    const entries = await getSubmissionsUserData(
      this.qx,
      { assign, courseId: at.courseId, siteId },
      submissions,
    )
    const users = await mapLimited(entries, studentsAtOnce, ({ submitid, blindid }) =>
      readUser(submitid, !!blindid).catch(ignore('read a status')),
    )
    return { assign, isGrader, users: users.filter((user) => !!user) }
  }

  async #listFiles(
    { module, site }: Place,
    assign: Assignment,
    users: UserStatus[],
  ): Promise<ContentFile[]> {
    const { $qxaModAssignSubmissionDelegate: submitted, $qxaModAssignFeedbackDelegate: given } =
      this.qx
    const siteId = site.getId()
    const lists = users.flatMap(({ status }) => {
      const submission = shownSubmissionOf(assign, status)
      return [
        ...submission.plugins.map((plugin) =>
          submitted.getPluginFiles(assign, submission, plugin, siteId),
        ),
        ...(status.feedback?.plugins ?? []).map((plugin) =>
          given.getPluginFiles(assign, status, plugin, siteId),
        ),
      ]
    })
    const ofUsers = (await Promise.all(lists)).flat()
    return [
      ...(assign.introattachments ?? []),
      ...this.getIntroFilesFromInstance(module, assign),
      ...ofUsers,
    ]
  }

  async #getTimeOf(at: Place, assign: Assignment, { userId, status }: UserStatus): Promise<number> {
    const items = (await this.#getGradeItems(at, userId).catch(ignore('read the gradebook'))) ?? []
    return Math.max(
      shownSubmissionOf(assign, status).timemodified ?? 0,
      status.feedback?.gradeddate ?? 0,
      ...items.map(({ gradedategraded }) => gradedategraded ?? 0),
    )
  }

  async #fetchUser(at: Place, assign: Assignment, { userId, status }: UserStatus) {
    const { $qxaModAssignSubmissionDelegate: submitted, $qxaModAssignFeedbackDelegate: given } =
      this.qx
    const siteId = at.site.getId()
    const { lastattempt, feedback } = status
    const submission = shownSubmissionOf(assign, status)
    const people = [
      submission.userid,
      feedback?.grade?.grader,
      ...(lastattempt?.submissiongroupmemberswhoneedtosubmit ?? []),
    ]
    // A blind grader is shown nobody but the other graders.
    const isBlind = isMarkedBlind(assign) && userId !== at.site.getUserId()
    const shown = isBlind ? [feedback?.grade?.grader] : people
    await Promise.all([
      this.fetchPeople(
        at,
        shown.filter((id = 0) => id > 0).map((userid) => ({ userid })),
      ),
      feedback && this.#getGradeItems(at, userId),
      ...(submission.id ? submission.plugins : []).map((plugin) =>
        submitted.prefetch(assign, submission, plugin, siteId),
      ),
      ...(feedback?.plugins ?? []).map((plugin) => given.prefetch(assign, status, plugin, siteId)),
    ])
  }

  /** What the grader's summary and list show. */
  async #fetchOverview(at: Place, assign: Assignment) {
    const siteId = at.site.getId()
    const [participants] = await Promise.all([
      getParticipants(this.qx, assign, siteId),
      this.service.getSubmissionStatus(assign.id, undefined, { siteId }),
    ])
    await this.fetchPeople(
      at,
      participants.map(({ profileimageurl }) => ({ picture: profileimageurl })),
    )
  }

  #getGradeItems({ module, courseId, site }: Place, userId: number) {
    return this.qx.$qxGrades.getGradeModuleItems(
      courseId,
      module.id,
      userId,
      undefined,
      site.getId(),
    )
  }

  #getAssignment({ module, courseId, site }: Place) {
    return this.service.getAssignment(courseId, module.id, { siteId: site.getId() })
  }
}

function shownSubmissionOf(assign: Assignment, { lastattempt }: SubmissionStatus) {
  return withPlugins(assign, getSubmissionObjectFromAttempt(assign, lastattempt))
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModAssignPrefetchHandler: AssignPrefetch
  }
}
