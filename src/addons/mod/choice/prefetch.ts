/*
 * Downloads a choice for use without a connection: its intro files, its options, its results and
 * the people who appear in them. Each step starts from the choice's record, found by course and
 * module id, and reads through `$qxaModChoice` for the site of the given place. The results are
 * optional, whereas a failure to read the options fails the download.
 */
import { ignore } from '@/kernel/log'
import { ActivityPrefetch } from '@/core/components/course/activity/prefetch'
import type { Place } from '@/core/components/course/types'
import { siteTime } from '@/core/sites/time'
import { qxaModChoiceComponent } from './choice'
import { phaseOf } from './rules'

export class ChoicePrefetch extends ActivityPrefetch {
  override readonly component = qxaModChoiceComponent
  /**
   * Matches whole names: `configuration`, `answers` and whatever ends in `files`, such as
   * `introfiles`.
   */
  override readonly updatesNames = /^(configuration|.*files|answers)$/
  protected override readonly outdatedUnlessChecked = true

  protected get service() {
    return this.qx.$qxaModChoice
  }

  override async isDownloadable(at: Place): Promise<boolean> {
    // A closed choice can still be downloaded; only one that has not begun is refused.
    return phaseOf(await this.#getChoice(at), siteTime(this.qx, at.site)) !== 'upcoming'
  }

  async getFiles(at: Place) {
    return this.getIntroFilesFromInstance(at.module, await this.#getChoice(at))
  }

  /** Always the same, as a choice has no version of its own. */
  override async getRevisionAndTimemodified() {
    return { revision: 0, timemod: 0 }
  }

  override invalidateModule({ courseId, site }: Place): Promise<void> {
    return this.service.invalidateChoiceData(courseId, site.getId())
  }

  protected async fetch(at: Place) {
    const { id } = await this.#getChoice(at)
    await Promise.all([
      this.queueFiles(at, await this.getFiles(at)),
      this.service.getOptions(id, { siteId: at.site.getId() }),
      this.#fetchResults(at, id),
    ])
  }

  async #fetchResults(at: Place, choiceId: number) {
    const reading = this.service.getResults(choiceId, { siteId: at.site.getId() })
    // Users may lack access to the results, so a failed read becomes an empty list and the rest of
    // the download goes on.
    const results = await reading.catch(ignore('read the results', () => []))
    // Yields one entry per answer, so a user who picked two options appears twice.
    const people = results
      .flatMap(({ userresponses }) => userresponses)
      .map(({ userid, profileimageurl }) => ({ userid, picture: profileimageurl }))
    await this.fetchPeople(at, people)
  }

  #getChoice({ module, courseId, site }: Place) {
    return this.service.getChoice(courseId, module.id, { siteId: site.getId() })
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModChoicePrefetchHandler: ChoicePrefetch
  }
}
