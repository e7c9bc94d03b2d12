import { md5 } from 'js-md5'
import { ignore } from '@/kernel/log'
import { ActivityPrefetch } from '@/core/components/course/activity/prefetch'
import type { Place } from '@/core/components/course/types'
import { qxaModSurveyComponent } from './survey'

export class SurveyPrefetch extends ActivityPrefetch {
  override readonly component = qxaModSurveyComponent
  override readonly updatesNames = /^(configuration|.*files|answers)$/

  protected get service() {
    return this.qx.$qxaModSurvey
  }

  async getFiles(at: Place) {
    return this.getIntroFilesFromInstance(at.module, await this.#getSurvey(at))
  }

  /** A digest of the question ids. Once the survey is done, new questions outdate nothing. */
  override async getRevision(at: Place): Promise<string> {
    const survey = await this.#getSurvey(at)
    const stored = survey.surveydone ? await this.#getStoredDigest(at) : undefined
    // The ids come as a list or separated by commas. As text, both are the same.
    return this.withIntroDigest(stored ?? md5(String(survey.questions ?? '')), survey)
  }

  override invalidateModule({ courseId, site }: Place): Promise<void> {
    return this.service.invalidateSurveyData(courseId, site.getId())
  }

  protected async fetch(at: Place) {
    const { id, surveydone } = await this.#getSurvey(at)
    await Promise.all([
      this.queueFiles(at, await this.getFiles(at)),
      surveydone || this.service.getQuestions(id, { siteId: at.site.getId() }),
    ])
  }

  /** The digest of the downloaded questions; undefined if the survey was never downloaded. */
  #getStoredDigest({ module, site }: Place): Promise<string | undefined> {
    return this.qx.$qxFilepool
      .getPackageRevision(site.getId(), this.component, module.id)
      .then((revision) => String(revision).split('#')[0], ignore('read the revision of a package'))
  }

  #getSurvey({ module, courseId, site }: Place) {
    return this.service.getSurvey(courseId, module.id, { siteId: site.getId() })
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModSurveyPrefetchHandler: SurveyPrefetch
  }
}
