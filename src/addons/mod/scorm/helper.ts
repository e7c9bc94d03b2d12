import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { Place } from '@/core/components/course/types'
import type { DownloadSize } from '@/core/util/sizes'
import {
  countAttemptsLeft,
  determineAttemptAndMode,
  lastAllowedAttempt,
  withoutDeleted,
  type Launch,
} from './attempts'
import type { Attempt, Attempts, Scorm, UserData } from './types'
import { isLearnerValue, toTracks } from './player/user-data'

/** The decisions that the course row, the index screen and the player share. */
export class ScormHelper {
  constructor(private readonly qx: Services) {}

  /** The attempt to continue: an unfinished one on the site goes before later ones on the device. */
  async determineAttemptToContinue(
    scorm: Scorm,
    attempts: Attempts,
    siteId?: string,
  ): Promise<Attempt> {
    const number = attempts.online.at(-1) ?? 0
    const last = { number, offline: attempts.offline.includes(number) }
    const isOpen =
      number && (await this.qx.$qxaModScorm.isAttemptIncomplete(scorm.id, last, { siteId }))
    return isOpen ? last : lastAllowedAttempt(withoutDeleted(scorm, attempts.online), attempts)
  }

  /** Decides what the player opens. A new attempt that the site cannot begin is made on the device. */
  async prepareAttempt(scorm: Scorm, asked: Omit<Launch, 'attempt'>, siteId: string) {
    const { $qxaModScorm: scorms } = this.qx
    const attempts = await this.#readAttemptsAnew(scorm.id, siteId)
    const last = await this.determineAttemptToContinue(scorm, attempts, siteId)
    const state = last.number
      ? await scorms.getAttemptState(scorm.id, last, { siteId })
      : { incomplete: true, improvable: true }
    const allowing = withoutDeleted(scorm, attempts.online)
    const launch = { ...asked, attempt: last.number }
    const { mode, attempt: number } = determineAttemptAndMode(allowing, launch, state)
    const mayStartAnew = !state.incomplete && countAttemptsLeft(allowing, last.number) > 0
    const isNew = number > last.number
    let { offline } = last
    let userData: UserData | undefined
    if (!offline) {
      const how = { siteId, cache: isNew ? 'never' : undefined } as const
      const reading = scorms.getOnlineUserData(scorm.id, number, how)
      const site = await this.qx.$qxSitesManager.getSite(siteId)
      userData = isNew
        ? (await site.unlessSilent(reading).catch(ignore('read a new attempt')))?.data
        : await reading
      // If the site already has this attempt, its count was too low. The attempt must not be overwritten, so
      // the new one is made on the device, and gets a free number when it is sent.
      if (isNew && toTracks(userData ?? {}).some(isLearnerValue)) userData = undefined
      offline = !userData
    }
    if (isNew && offline) {
      await this.createOfflineAttempt(scorm, number, attempts.online.at(-1) ?? 0, siteId)
    }
    const attempt = { number, offline }
    userData ??= await scorms.getScormUserData(scorm.id, attempt, { siteId })
    const attemptToContinue = last.number === attempts.lastAttempt.number ? undefined : last.number
    return { mode, attempt, userData, isNew, attemptToContinue, mayStartAnew }
  }

  /**
   * Reads the attempts from the site, since another device may have played a moment ago. An attempt that it
   * has begun or finished must not be taken for a new or an open one, which would overwrite its grade.
   */
  async #readAttemptsAnew(scormId: number, siteId: string): Promise<Attempts> {
    const { $qxaModScorm: scorms } = this.qx
    const how = { siteId, cache: 'fallback' } as const
    await (await this.qx.$qxaModScormOffline.open(scormId, siteId)).deleteSent()
    await scorms.getOnlineAttemptCount(scormId, how)
    const attempts = await scorms.getAttemptCount(scormId, { siteId })
    const last = attempts.online.at(-1)
    if (last) {
      const reading = scorms.getOnlineUserData(scormId, last, how)
      await reading.catch(ignore('read the last attempt anew'))
    }
    return attempts
  }

  /** Stores a new attempt, which starts with the SCOs' properties and no value of the learner's. */
  async createOfflineAttempt(scorm: Scorm, attempt: number, lastOnline: number, siteId: string) {
    try {
      const data = await this.searchOnlineAttemptUserData(scorm.id, lastOnline, siteId)
      const properties = toTracks(data).filter((track) => !isLearnerValue(track))
      const store = await this.qx.$qxaModScormOffline.open(scorm.id, siteId)
      await store.createNewAttempt(scorm.course, attempt, properties)
    } catch (error) {
      ignore('create an offline attempt')(error)
      return this.qx.$qxLang.translateAndReject('qxa.mod_scorm.errorcreateofflineattempt')
    }
  }

  /** The data of the nearest attempt, at or below this one, that can be read. */
  searchOnlineAttemptUserData(scormId: number, attempt: number, siteId: string): Promise<UserData> {
    return this.qx.$qxaModScorm
      .getOnlineUserData(scormId, attempt, { siteId })
      .catch((error) =>
        attempt > 0
          ? this.searchOnlineAttemptUserData(scormId, attempt - 1, siteId)
          : Promise.reject(error),
      )
  }
}

/** The package's size if it has to be downloaded. */
export async function sizeToDownload(
  qx: Services,
  { module, courseId, site }: Place,
  isOutdated: boolean,
): Promise<DownloadSize> {
  const { $qxaModScorm: scorms } = qx
  const siteId = site.getId()
  // Without the record there is no size to ask about. The download reads it again, and shows the failure.
  const scorm = await scorms
    .getScorm(courseId, module.id, module.url, { siteId })
    .catch(ignore('read the SCORM record'))
  const mustCome = !!scorm && (await scorms.shouldDownloadMainFile(scorm, isOutdated, siteId))
  return { size: mustCome ? await scorms.calculateScormSize(scorm) : 0, total: true }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModScormHelper: ScormHelper
  }
}
