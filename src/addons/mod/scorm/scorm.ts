/*
 * Reads SCORM packages, their parts and the attempts from the site, and writes tracks and log
 * entries back. Reads go through the cache under keys that the invalidating methods use again, so
 * the two must match. Attempts on the device are joined in at two points: when attempts are
 * listed, and when the data of one marked as offline is read. The tables of contents and the state
 * of an attempt are built from the parts and that data, so they work alike for both kinds.
 */
import { ignore } from '@/kernel/log'
import { ActivityService, type Reading } from '@/core/components/course/activity/service'
import { qxCoreDownloading, qxCoreOutdated } from '@/core/constants'
import { lookUp } from '@/core/util/failures'
import { allPromises } from '@/core/util/promises'
import { listIds, withNumbers } from '@/core/util/records'
import { summariseAttempts } from './attempts'
import { qxaModScormComponent } from './constants'
import { getPackageUrl } from './package'
import { formatTocToArray, getAttemptState, isOrganization, withUserData } from './toc'
import type { Attempt, Attempts, AttemptState, Scorm, TocEntry, UserData } from './types'
import { isLearnerValue, rebuildUserData, toTracks, toValues } from './player/user-data'
import type { ScoRecord, ScormRecord, Track } from './wire'

/**
 * Shared by the reads and the invalidation. The count belongs to a user, so the user's id is part
 * of its key.
 */
const cacheKeys = {
  scos: (scormId: number) => `qxaModScorm:scos:${scormId}`,
  attemptCount: (scormId: number, userId?: number) =>
    `qxaModScorm:attemptcount:${scormId}:${userId}`,
  /** The start of the key; the attempt's number follows. */
  userData: (scormId: number) => `qxaModScorm:userdata:${scormId}:`,
}

/** How many attempts may be missing on the site before the search for the last one ends. */
const maxDeleted = 5

/**
 * Gives the numbers from 1, so 3 becomes [1, 2, 3] and 0 an empty list.
 */
const numbersTo = (count: number) => Array.from({ length: count }, (_, index) => index + 1)

/** Some sites send these as text, and "0" would switch a setting on. */
const numbers = [
  'grademethod',
  'whatgrade',
  'maxattempt',
  'hidetoc',
  'hidebrowse',
  'forcenewattempt',
  'forcecompleted',
  'lastattemptlock',
  'protectpackagedownloads',
  'displaycoursestructure',
  'displayattemptstatus',
  'popup',
] as const

/** Whether the package is closed to the user. */
const isWithheld = ({ timeopen }: ScormRecord) => timeopen === undefined

/** Talks to the site about SCORM packages, and joins its answers with the attempts on the device. */
export class ScormService extends ActivityService<Scorm> {
  readonly component = qxaModScormComponent
  protected override readonly contributesTo = ['grades', 'completion', 'timeline']
  /**
   * The two log calls are not listed here; they go through report instead.
   */
  protected override readonly needs = [
    'mod_scorm_get_scorm_attempt_count',
    'mod_scorm_get_scorm_sco_tracks',
    'mod_scorm_get_scorm_scoes',
    'mod_scorm_get_scorm_user_data',
    'mod_scorm_get_scorms_by_courses',
    'mod_scorm_insert_scorm_tracks',
  ]

  /**
   * Adds the module's URL to what the site sent. A package without it has no folder name, and
   * getScormFolder throws.
   */
  async getScorm(courseId: number, moduleId: number, moduleurl?: string, how?: Reading) {
    return { ...(await this.find(courseId, 'coursemodule', moduleId, how)), moduleurl } as Scorm
  }

  getScormById(courseId: number, scormId: number, how?: Reading): Promise<Scorm> {
    return this.find(courseId, 'id', scormId, how)
  }

  async getScos(scormid: number, how?: Reading): Promise<ScoRecord[]> {
    const key = cacheKeys.scos(scormid)
    const scos = await this.readMember('mod_scorm_get_scorm_scoes', 'scoes', { scormid }, key, how)
    // Ids may arrive as text, and a strict comparison with a number would then fail.
    return scos.map((sco) => ({ ...sco, id: Number(sco.id) }))
  }

  async getOrganizations(scormId: number, how?: Reading): Promise<ScoRecord[]> {
    return (await this.getScos(scormId, how)).filter(isOrganization)
  }

  async getOnlineAttemptCount(scormid: number, how?: Reading): Promise<number> {
    const userid = await this.userId(how?.siteId)
    const data = { scormid, userid, ignoremissingcompletion: 0 }
    const key = cacheKeys.attemptCount(scormid, userid)
    return this.readMember('mod_scorm_get_scorm_attempt_count', 'attemptscount', data, key, how)
  }

  /** The numbers of the `count` attempts on the site. Where one was deleted, later ones keep theirs. */
  async findOnlineAttempts(scormId: number, count: number, how?: Reading): Promise<number[]> {
    // An attempt counts as made once it holds at least one value of the learner's own. Default
    // values alone do not prove it.
    const isMade = async (number: number) => {
      const data = await lookUp(this.getOnlineUserData(scormId, number, how))
      return !!data && toTracks(data).some(isLearnerValue)
    }
    // With a count of 2 and attempts 2 and 3 on the site, 1 turns out empty and 2 is made. The
    // loop then tries 3 and stops there, with [2, 3].
    const counted = numbersTo(count)
    const areMade = await Promise.all(counted.map(isMade))
    const made = counted.filter((_, index) => areMade[index])
    // Goes one by one, so that it asks for no more attempts than it needs. With a count of 2, it
    // gives up after 7.
    for (let next = count + 1; made.length < count && next <= count + maxDeleted; next++) {
      if (await isMade(next)) made.push(next)
    }
    // If the search does not find as many as the site counted, the plain numbers from 1 to the
    // count are used instead.
    return made.length === count ? made : counted
  }

  async getAttemptCount(scormId: number, how?: Reading): Promise<Attempts> {
    const store = await this.qx.$qxaModScormOffline.open(scormId, how?.siteId)
    // Without a count there is nothing to join, so a failure of either read fails the whole call.
    const [count, records] = await Promise.all([
      this.getOnlineAttemptCount(scormId, how),
      store.getAttempts(),
    ])
    // The search only refines the numbers. If it fails, the attempts are taken to run from 1 to
    // the count.
    const online = await this.findOnlineAttempts(scormId, count, how).catch(
      ignore('look for deleted attempts', () => numbersTo(count)),
    )
    return summariseAttempts(
      online,
      records.map(({ attempt }) => attempt),
    )
  }

  async getOnlineUserData(scormid: number, attempt: number, how?: Reading): Promise<UserData> {
    // The number comes last, so that invalidating by the start of the key reaches all attempts of
    // the package.
    const key = cacheKeys.userData(scormid) + attempt
    const method = 'mod_scorm_get_scorm_user_data'
    const data = await this.readMember(method, 'data', { scormid, attempt }, key, how)
    const entries = data.map(({ scoid, userdata, defaultdata }) => [
      scoid,
      { scoid: Number(scoid), userdata: toValues(userdata), defaultdata: toValues(defaultdata) },
    ])
    return Object.fromEntries(entries)
  }

  async getScormUserData(scormId: number, attempt: Attempt, how: Reading = {}): Promise<UserData> {
    if (!attempt.offline) return this.getOnlineUserData(scormId, attempt.number, how)
    const site = await this.site(how.siteId)
    const store = await this.qx.$qxaModScormOffline.open(scormId, site.getId())
    // Tells an attempt that a sync has removed in the meantime from a real failure of the
    // database.
    const isGone = async () =>
      !(await store.getAttempts()).some((each) => each.attempt === attempt.number)
    // Becomes undefined if the attempt has gone, which sends the reader to the site below. Other
    // failures are passed on, since the site may not have what the device could not read.
    const reading = store
      .getValues(attempt.number)
      .catch(async (failure) => ((await isGone()) ? undefined : Promise.reject(failure)))
    const [values, scos] = await Promise.all([reading, this.getScos(scormId, how)])
    // The attempt has been sent since it was listed, so the site has its data.
    if (!values) return this.getOnlineUserData(scormId, attempt.number, how)
    return rebuildUserData(values, scos, site.getInfo() ?? {})
  }

  async getScosWithData(scormId: number, organization: string, attempt: Attempt, how?: Reading) {
    const [scos, data] = await Promise.all([
      this.getScos(scormId, how),
      this.getScormUserData(scormId, attempt, how),
    ])
    return withUserData(scos, data, organization)
  }

  async getOrganizationToc(
    scormId: number,
    organization: string,
    attempt: Attempt,
    how?: Reading,
  ): Promise<TocEntry[]> {
    return formatTocToArray(await this.getScosWithData(scormId, organization, attempt, how))
  }

  async getAttemptState(scormId: number, attempt: Attempt, how?: Reading): Promise<AttemptState> {
    return getAttemptState(await this.getScosWithData(scormId, '', attempt, how))
  }

  async isAttemptIncomplete(scormId: number, attempt: Attempt, how?: Reading): Promise<boolean> {
    return (await this.getAttemptState(scormId, attempt, how)).incomplete
  }

  async saveTracksOnline(scoid: number, attempt: number, tracks: Track[], siteId: string) {
    // An empty list succeeds without a request.
    if (!tracks.length) return
    const data = {
      scoid,
      attempt,
      tracks: tracks.map(({ element, value }) => ({ element, value })),
    }
    const site = await this.site(siteId)
    // Only a status or a score invalidates other answers: some packages save every few seconds, and the
    // screens would load again each time.
    const isJudged = tracks.some(({ element }) => /status|score/.test(element))
    // The changes are named only for a judged commit. One with just a location leaves the other
    // cached answers alone, while one with "cmi.core.score.raw" does not.
    const preSets = { mayEmptyTexts: true, ...(isJudged && { changes: this.changes }) }
    const answer = await site.write('mod_scorm_insert_scorm_tracks', data, preSets)
    // An answer without track ids means that nothing was confirmed, so the caller must treat the
    // tracks as not sent.
    if (!answer?.trackids) return Promise.reject()
  }

  /** The package's size in bytes; -1 if the site does not tell. */
  async calculateScormSize(scorm: Scorm): Promise<number> {
    // A size of 0 counts as not known too, and the file itself is asked about.
    return scorm.packagesize || this.qx.$qxWS.getRemoteFileSize(getPackageUrl(scorm))
  }

  async getScormFolder({ moduleurl }: Scorm, siteId: string): Promise<string> {
    if (!moduleurl) throw new Error('The module has no URL to name its folder after.')
    return this.qx.$qxFilepool.getPackageDirPathByUrl(siteId, moduleurl)
  }

  /**
   * Whether the package itself has changed. A module is also outdated by the learner's own tracks, for which
   * the package need not be downloaded again.
   */
  async shouldDownloadMainFile(scorm: Scorm, isOutdated?: boolean, siteId?: string) {
    // If the record cannot be read, it counts as missing, and the package is downloaded.
    const stored = await this.qx.$qxFilepool
      .getPackageData((await this.site(siteId)).getId(), this.component, scorm.coursemodule)
      .catch(ignore('read the package record'))
    // While a download is under way, the status from before it is what tells whether the package
    // was outdated.
    const status = stored?.status === qxCoreDownloading ? stored.previous : stored?.status
    // The download is spared in just one case: the module is outdated, a record exists and its
    // revision equals the package's hash. A package that is not outdated gives true, so callers
    // must not take this for a check whether it is up to date.
    return (
      !(isOutdated ?? status === qxCoreOutdated) || !stored || stored.revision !== scorm.sha1hash
    )
  }

  async logView(scormid: number): Promise<void> {
    await this.report('mod_scorm_view_scorm', { scormid })
  }

  async logLaunchSco(scormid: number, scoid: number, siteId?: string): Promise<void> {
    const answer = await this.report('mod_scorm_launch_sco', { scormid, scoid }, siteId)
    // The log entry counts as made only if the site confirms it with a status.
    if (!answer?.status) return Promise.reject()
  }

  invalidateScormData(courseId: number, siteId?: string): Promise<void> {
    return this.invalidate([this.listKeyOf(courseId)], siteId)
  }

  async invalidateAllScormData(scormId: number, siteId?: string): Promise<void> {
    const site = await this.site(siteId)
    // The count is cached for a user, so the key needs the id of the user on this very site.
    const keys = [cacheKeys.attemptCount(scormId, site.getUserId()), cacheKeys.scos(scormId)]
    await allPromises([
      this.invalidate(keys, site.getId()),
      site.invalidateWsCacheForKeyStartingWith(cacheKeys.userData(scormId)),
    ])
  }

  protected async invalidateAnswers(moduleId: number, courseId: number, siteId: string) {
    // The caller knows the module's id, but the keys hold the package's own, which the list of the
    // course provides.
    const { id } = await this.find(courseId, 'coursemodule', moduleId, { siteId })
    await this.invalidateAllScormData(id, siteId)
  }

  protected async list(courseId: number, how?: Reading): Promise<Scorm[]> {
    const { scorms, warnings } = await this.read(
      'mod_scorm_get_scorms_by_courses',
      { courseids: [courseId] },
      this.listKeyOf(courseId),
      how,
      {
        // Reports the packages in this answer that are closed to the user, going by the missing
        // opening time.
        shutsOut: (answer: { scorms: ScormRecord[] }) => listIds(answer.scorms.filter(isWithheld)),
      },
    )
    return scorms.map((sent) => {
      // Must come before the settings are used, since the text "0" is truthy and the number 0 is
      // not.
      const scorm = withNumbers(sent, ...numbers)
      if (!isWithheld(scorm)) return scorm
      // A closed package carries the site's reason with it. If several warnings name the package,
      // the last one counts; with none, the message stays undefined.
      const warning = warnings?.findLast(({ itemid }) => itemid === scorm.id)
      return { ...scorm, warningmessage: warning?.message }
    })
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModScorm: ScormService
  }
}
