/*
 * Downloads a feedback so that it can be used without a connection. `fetch` reads the feedback and
 * the user's access first, since these decide whether the reports and the user's own attempt are
 * fetched beside the files. Some later reads are made without using their result here.
 */
import { ignore } from '@/kernel/log'
import { ActivityPrefetch } from '@/core/components/course/activity/prefetch'
import type { Reading } from '@/core/components/course/activity/service'
import { versionOfFiles } from '@/core/components/course/prefetch/handler'
import type { Place } from '@/core/components/course/types'
import { accountIdOf } from '@/core/sites/fresh-view'
import { siteTime } from '@/core/sites/time'
import { toWriteFailure } from '@/core/util/failures'
import { qxaModFeedbackComponent } from './constants'

export class FeedbackPrefetch extends ActivityPrefetch {
  override readonly component = qxaModFeedbackComponent
  override readonly updatesNames =
    /^configuration$|^.*files$|^attemptsfinished|^attemptsunfinished$/

  protected get service() {
    return this.qx.$qxaModFeedback
  }

  async getFiles(at: Place) {
    const feedback = await this.#getFeedback(at)
    const items = await this.service.getItems(feedback.id, { siteId: at.site.getId() })
    return [
      ...(feedback.pageaftersubmitfiles ?? []),
      ...this.getIntroFilesFromInstance(at.module, feedback),
      ...items.flatMap(({ itemfiles }) => itemfiles ?? []),
    ]
  }

  /**
   * A failed read of the feedback does not fail this method; the intro files are then sought with
   * the module alone.
   */
  override async getIntroFiles(at: Place) {
    const feedback = await this.#getFeedback(at).catch(ignore('read the feedback'))
    return this.getIntroFilesFromInstance(at.module, feedback)
  }

  /** The version is that of the intro, so that a download's status needs no read of the questions. */
  override async getRevisionAndTimemodified(at: Place) {
    return versionOfFiles(await this.getIntroFiles(at))
  }

  override async isDownloadable(at: Place): Promise<boolean> {
    const { id, timeopen, timeclose } = await this.#getFeedback(at, 'any-age')
    const now = siteTime(this.qx, at.site)
    // A time of 0 sets no limit. With `timeopen` 0 and `timeclose` 500, the feedback passes at 400
    // and is refused at 600, without a read of the access information.
    if ((timeopen && timeopen > now) || (timeclose && timeclose < now)) return false
    return (await this.service.getFeedbackAccessInformation(id, { siteId: at.site.getId() })).isopen
  }

  override invalidateModule({ courseId, site }: Place): Promise<void> {
    return this.service.invalidateFeedbackData(courseId, site.getId())
  }

  protected async fetch(at: Place) {
    const { id, page_after_submit } = await this.#getFeedback(at)
    const fresh = { siteId: at.site.getId(), cache: 'never' } as const
    const access = await this.service.getFeedbackAccessInformation(id, fresh)
    const mayAnswer = access.cancomplete && access.cansubmit && !access.isempty
    // The parts run side by side, and a failure in one of them rejects the whole fetch. A
    // condition that does not hold leaves a plain false in the list, which `Promise.all` accepts.
    await Promise.all([
      this.getFiles(at).then((files) => this.queueFiles(at, files)),
      this.service
        .getItems(id, { siteId: at.site.getId() })
        .then((items) => items.map(({ presentation }) => presentation))
        .then((texts) => this.queueFilesOfTexts(at, [page_after_submit, ...texts])),
      (access.canedititems || access.canviewreports) &&
        this.#fetchReports(at, id, access.isanonymous),
      mayAnswer && this.#fetchAttempt(at, id, fresh),
    ])
  }

  async #fetchAttempt(at: Place, id: number, how: Reading) {
    // An empty list is taken to mean that no attempt has begun, so one is started. The order
    // matters: the values are read again, and the resume page asked for, only after that start has
    // succeeded.
    if (!(await this.service.getCurrentValues(id, how)).length) {
      // Rejects with the error held inside the write failure, not with the wrapper.
      await this.qx.$qxaModFeedbackSync
        .startAttempt(id, how.siteId && accountIdOf(how.siteId))
        .catch((failure) => Promise.reject(toWriteFailure(failure).error))
      await this.noteNewAttempt(at)
      // The site may fill a new form with the answers of the last one.
      await this.service.getCurrentValues(id, how)
    }
    await this.service.getResumePage(id, how)
  }

  async #fetchReports(at: Place, id: number, isAnonymous: boolean) {
    const siteId = at.site.getId()
    const { $qxGroups } = this.qx
    const { groups } = await $qxGroups.getActivityGroupInfo(at.module.id, true, undefined, siteId)
    // Non-respondents are not requested for an anonymous feedback; an empty list takes their
    // place. The analysis is awaited with the others, but only the two lists of people are
    // returned.
    const fetchGroup = async (groupId: number) => {
      const [attempts, absent] = await Promise.all([
        this.service.getAllResponsesAnalysis(id, groupId, siteId),
        isAnonymous ? [] : this.service.getAllNonRespondents(id, groupId, siteId),
        this.service.getAnalysis(id, groupId, siteId),
      ])
      return [...attempts, ...absent]
    }
    // Without groups, a single pass with group 0 is made. With groups 3 and 5 there is one pass
    // for each, and their people are joined into one list for a single call.
    const groupIds = groups.length ? groups.map((group) => group.id) : [0]
    await this.fetchPeople(at, (await Promise.all(groupIds.map(fetchGroup))).flat())
  }

  #getFeedback({ module, courseId, site }: Place, cache?: Reading['cache']) {
    return this.service.getFeedback(courseId, module.id, { siteId: site.getId(), cache })
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModFeedbackPrefetchHandler: FeedbackPrefetch
  }
}
