import { Job } from '@/kernel/job'
import { ignore, logFailure } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import {
  qxCoreSessionExpired,
  qxCoreSitePolicyNotAgreed,
  qxCoreUnicodeNotSupported,
  qxCoreUserDeleted,
  qxCoreUserNotFullySetup,
  qxCoreUserPasswordChangeForced,
} from '@/core/constants'
import {
  qxCoreEventNewerAnswer,
  qxCoreEventPasswordChangeForced,
  qxCoreEventSessionExpired,
  qxCoreEventSiteBack,
  qxCoreEventSitePolicyNotAgreed,
  qxCoreEventUserDeleted,
  qxCoreEventUserNotFullySetup,
} from '@/core/events'
import { isAnswer, isRefusal, textOfFailure } from '@/core/util/failures'
import { Refusal } from '@/core/util/refusal'
import { promiseWorks, within } from '@/core/util/promises'
import { isSameJson } from '@/core/util/records'
import { deviceTime } from '@/core/util/times'
import { RefusedCharacters } from './refused-characters'
import { tick } from './logical-clock'
import { Outage } from './outage'
import { getCacheId, ResponseCache } from './response-cache'
import { Secrets } from '../accounts/secrets'
import type { Site } from '../site'
import { follow } from './transfers'
import type {
  CallOptions,
  CallParams,
  ErrorMarker,
  PreSets,
  TransferProgress,
  UploadedFile,
  UploadOptions,
} from '../types'
import { filterSetting, qxCoreWSPrefix, rewriteUrlsSetting, siteInfoFunction } from '../wire'

/** The cache lifetime in milliseconds when the build configuration has none. */
const defaultCacheLifetime = 300000

/** Milliseconds between two checks for a silent site. Short, since screens make many reads in a row. */
const lookInterval = 100

/** The language key that each error marker turns into. */
const markerTexts: Record<ErrorMarker, string> = {
  [qxCoreSessionExpired]: 'qx.core.lostconnection',
  [qxCoreUserDeleted]: 'qx.core.userdeleted',
  [qxCoreUserPasswordChangeForced]: 'qx.core.nopasswordchangeforced',
  [qxCoreUserNotFullySetup]: 'qx.core.usernotfullysetup',
  [qxCoreSitePolicyNotAgreed]: 'qx.login.sitepolicynotagreederror',
  [qxCoreUnicodeNotSupported]: 'qx.core.unicodenotsupported',
}

/** For texts as they were written, without the site's display filters and file addresses. */
export const unfiltered: PreSets = { filter: false, rewriteurls: false, saveToCache: false }

/** A read that got an old answer from the cache although that had been invalidated. */
export interface MissedAnswer {
  /** When the answer was invalidated, by the logical clock. */
  invalidated: number
  /** The site's own words, if it has refused to answer. */
  reason?: string
}

/** Calls a site's functions, through its response cache and with the cache as a fallback. */
export class SiteRequests {
  readonly cache: ResponseCache
  readonly refusedCharacters: RefusedCharacters
  readonly #secrets: Secrets
  readonly #outage: Outage
  /** The missed answer that was invalidated last. */
  #missed: MissedAnswer = { invalidated: 0 }

  constructor(
    private readonly qx: Services,
    private readonly site: Site,
  ) {
    this.cache = new ResponseCache(
      () => (site.hasDb() ? site.getDb() : undefined),
      () => site.getId(),
      qx.$qxEvents,
    )
    this.refusedCharacters = new RefusedCharacters(site, this.cache)
    this.#secrets = new Secrets(qx)
    this.#outage = new Outage(() => {
      const siteId = site.getId()
      if (siteId) qx.$qxEvents.trigger(qxCoreEventSiteBack, siteId)
    })
  }

  async read<T>(method: string, data: CallParams, preSets: PreSets): Promise<T> {
    const name = this.#offeredName(method)
    if (!name) return this.#rejectUnavailable()
    const plainId = getCacheId(method, { ...data, ...textSettings(preSets) })
    const id = preSets.hasPassword ? await this.#secrets.fingerprint(plainId) : plainId
    if (preSets.getFromCache ?? true) {
      const anyAge = !!preSets.omitExpires || !this.qx.$qxApp.isOnline(this.site.getURL())
      const cached = await this.cache.find(id, {
        key: preSets.getCacheUsingCacheKey ? preSets.cacheKey : undefined,
        anyAge: anyAge || !!preSets.whileAsking,
        lifetime: this.#cacheLifetime,
        since: preSets.omitExpires ? undefined : preSets.since,
      })
      const shutsOut = anyAge || preSets.since ? undefined : preSets.shutsOut
      const closed = cached && shutsOut?.(cached.data as never)
      if (cached && closed !== true) {
        if (!anyAge && !cached.isFresh)
          void this.#announceNewer(this.#ask(name, data, preSets, id), cached.data)
        else if (closed)
          void this.#announceNewer(this.#ask(name, data, preSets, id), cached.data, shutsOut)
        return cached.data as T
      }
    }
    const answer = this.#ask<T>(name, data, preSets, id)
    const mayBeOld = preSets.emergencyCache ?? true
    return mayBeOld ? this.#unlessSilent(answer, id, preSets) : answer
  }

  /** Asks the site and caches its answer, or falls back on an old one. */
  async #ask<T>(name: string, data: CallParams, preSets: PreSets, id: string): Promise<T> {
    const asked = tick()
    const send = () => this.#send<T>(name, data, preSets, true)
    const isOnline = () => this.qx.$qxApp.isOnline(this.site.getURL())
    // A download needs all of its reads, so each gets a second try.
    const retry = (failure: unknown) =>
      preSets.since && !isMarker(failure) && !isAnswer(failure) && isOnline()
        ? send()
        : Promise.reject(failure)
    try {
      const answer = await send().catch(retry)
      if (!(preSets.saveToCache ?? true)) return answer
      if (this.cache.isOvertaken(id, asked)) {
        const newer = await this.cache.find(id, { anyAge: true })
        if (newer) return newer.data as T
      }
      await this.#save(id, answer, preSets, asked)
      return answer
    } catch (failure) {
      if (isMarker(failure)) {
        const raised = this.#raiseAccountEvent(failure, data)
        // A download can do without a person whose account is deleted. For other reads this is no answer: the site
        // says the same of the user's own account, and waiting work must not be judged by that.
        if (!preSets.since || failure !== qxCoreUserDeleted) return raised
        return raised.catch((text) => Promise.reject(new Refusal(text, 'not-listed')))
      }
      const cached = (preSets.emergencyCache ?? true) && (await this.#findEmergency(id, preSets))
      if (!cached) return Promise.reject(failure)
      this.#noteOldAnswer(preSets, failure)
      logFailure('An old answer stands in for a call', failure)
      return cached.data as T
    }
  }

  /**
   * Takes an old answer while the site is silent. The call goes on, caches the new answer, and announces it
   * if it differs.
   */
  async #unlessSilent<T>(answer: Promise<T>, id: string, preSets: PreSets): Promise<T> {
    const inTime = this.#isOutOfReach ? undefined : await this.unlessSilent(answer)
    if (inTime) return inTime.data
    const cached = await this.#findEmergency(id, preSets)
    if (!cached) return answer
    this.#noteOldAnswer(preSets)
    void this.#announceNewer(answer, cached.data)
    return cached.data as T
  }

  /** Triggers an event if the new answer differs from the old one in `whatCounts`. */
  async #announceNewer(
    answer: Promise<unknown>,
    old: unknown,
    whatCounts = (answer: never): unknown => answer,
  ) {
    const served = tick()
    const newer = await answer.catch(ignore('bring an old answer up to date', () => old))
    if (isSameJson(whatCounts(newer as never), whatCounts(old as never))) return
    this.qx.$qxEvents.trigger(qxCoreEventNewerAnswer, { siteid: this.site.getId(), served })
  }

  isAnswering(): boolean {
    return !this.#outage.isOn && !this.#isOutOfReach
  }

  get #isOutOfReach(): boolean {
    const url = this.site.getURL()
    return !this.qx.$qxApp.isOnline(url) || this.qx.$qxWS.isSilent(url)
  }

  /** `Site.findMissed` has the explanation. */
  findMissed(since: number): MissedAnswer | undefined {
    return this.#missed.invalidated >= since ? this.#missed : undefined
  }

  /** Remembers that a read got an outdated answer. Not while offline, when users expect that. */
  #noteOldAnswer({ cacheKey }: PreSets, failure?: unknown) {
    if (!this.qx.$qxApp.isOnline(this.site.getURL())) return
    const invalidated = this.cache.invalidatedAt(cacheKey)
    if (invalidated < this.#missed.invalidated) return
    this.#missed = { invalidated, reason: isRefusal(failure) ? textOfFailure(failure) : undefined }
  }

  /** `Site.unlessSilent` has the explanation. */
  async unlessSilent<T>(work: Promise<T>): Promise<{ data: T } | undefined> {
    const settled = work.then((data) => ({ data }))
    for (;;) {
      const inTime = await within(lookInterval, settled)
      if (inTime) return inTime
      // Does not wait for the work to fail: without a connection, a queued download just goes on waiting.
      if (!this.#isOutOfReach) continue
      this.#outage.noteFailure()
      return undefined
    }
  }

  async write<T>(method: string, data: CallParams, preSets: PreSets): Promise<T> {
    const name = this.#offeredName(method)
    if (!name) return this.#rejectUnavailable()
    return this.call<T>(name, data, preSets).catch((failure) => this.#rejectWork(failure))
  }

  /**
   * The site may refuse the whole account, as that of a suspended user. Then it refuses its own information, too,
   * and the refusal is no verdict on what was sent. The failure is then passed on as a text, since a refused
   * write makes callers give up the user's work.
   */
  async #rejectWork(failure: unknown): Promise<never> {
    const isVerdict = () => promiseWorks(this.#send(siteInfoFunction, {}, {}, true))
    if (!isRefusal(failure) || (await isVerdict())) return Promise.reject(failure)
    return Promise.reject(textOfFailure(failure))
  }

  /** Calls a function without checking that the site offers it. */
  async call<T>(method: string, data: CallParams, preSets: PreSets = {}): Promise<T> {
    try {
      return await this.#send<T>(method, data, preSets, false)
    } catch (failure) {
      return isMarker(failure) ? this.#raiseAccountEvent(failure, data) : Promise.reject(failure)
    }
  }

  upload(uri: string, options: UploadOptions): Job<UploadedFile, TransferProgress> {
    const target = { siteurl: this.site.getURL(), token: this.site.getToken() }
    return new Job((report, signal) =>
      follow(this.qx.$qxWS.uploadFile(uri, options, target), report, signal).catch((failure) => {
        if (!isMarker(failure)) return this.#rejectWork(failure)
        const isOutdated = failure === qxCoreSessionExpired && target.token !== this.site.getToken()
        return isOutdated
          ? follow(this.upload(uri, options), report, signal)
          : this.#raiseAccountEvent(failure, {})
      }),
    )
  }

  #offeredName(method: string): string | undefined {
    const name = this.site.getCompatibleFunction(method)
    if (this.site.wsAvailable(name, false)) return name
    return this.site.wsAvailable(name) ? qxCoreWSPrefix + name : undefined
  }

  #rejectUnavailable(): Promise<never> {
    return this.qx.$qxLang
      .translateAndReject('qx.core.wsfunctionnotavailable')
      .catch((text: string) => Promise.reject(new Refusal(text, 'not-offered')))
  }

  async #send<T>(method: string, data: CallParams, preSets: PreSets, shared: boolean): Promise<T> {
    const { typeExpected, responseExpected, mayEmptyTexts } = preSets
    const wstoken = this.site.getToken()
    const options: CallOptions = {
      siteurl: this.site.getURL(),
      wstoken,
      cleanUnicode: await this.refusedCharacters.isRefusing(),
      mayEmptyTexts,
      typeExpected,
      responseExpected,
      shared,
      since: Math.max(this.cache.invalidatedAt(preSets.cacheKey), preSets.since ?? 0),
    }
    try {
      const answer = await this.qx.$qxWS.call<T>(
        method,
        { ...data, ...textSettings(preSets) },
        options,
      )
      this.#outage.noteAnswer()
      return answer
    } catch (failure) {
      if (isMarker(failure) || isAnswer(failure)) this.#outage.noteAnswer()
      else this.#outage.noteFailure()
      // The user signed in again while the call with the old token was in flight.
      const isOutdated = failure === qxCoreSessionExpired && wstoken !== this.site.getToken()
      return isOutdated ? this.#send(method, data, preSets, shared) : Promise.reject(failure)
    }
  }

  /** Caches an answer. Rejects only for a download, which would be incomplete without the answer. */
  #save(
    id: string,
    data: unknown,
    { cacheKey, uniqueCacheKey, since }: PreSets,
    asked: number,
  ): Promise<void> {
    const expirationtime = deviceTime() + this.#cacheLifetime
    const entry = { id, data, expirationtime, ...(cacheKey && { key: cacheKey }) }
    const saving = this.cache.save(entry, { asked, isUnique: !!uniqueCacheKey })
    return saving.catch((failure) => {
      logFailure('Could not cache an answer', failure)
      if (since) return this.qx.$qxLang.translateAndReject('qx.core.errordownloading')
      this.cache.remember(entry, asked)
    })
  }

  get #cacheLifetime(): number {
    const { cache_expiration_time: configured } = this.qx.qxCoreConfigConstants
    return Number.isFinite(configured) ? configured : defaultCacheLifetime
  }

  #findEmergency(id: string, preSets: PreSets) {
    const usesKey = preSets.getCacheUsingCacheKey || preSets.getEmergencyCacheUsingCacheKey
    const key = usesKey ? preSets.cacheKey : undefined
    return this.cache.find(id, { key, anyAge: true })
  }

  /** Triggers the marker's event and rejects with its text. */
  async #raiseAccountEvent(marker: ErrorMarker, params: CallParams): Promise<never> {
    const siteid = this.site.getId()
    if (marker === qxCoreUnicodeNotSupported) {
      const isRefusing = await this.refusedCharacters.noteFailure()
      if (!isRefusing) return this.qx.$qxLang.translateAndReject('qx.core.serverconnection')
    }
    // No id yet means a sign-in is under way, and that shows the failure itself.
    else if (siteid) this.#announce(marker, siteid, params)
    return this.qx.$qxLang.translateAndReject(markerTexts[marker])
  }

  #announce(marker: ErrorMarker, siteid: string, params: CallParams) {
    const events = this.qx.$qxEvents
    if (marker === qxCoreSessionExpired) events.trigger(qxCoreEventSessionExpired, { siteid })
    if (marker === qxCoreUserDeleted) events.trigger(qxCoreEventUserDeleted, { siteid, params })
    if (marker === qxCoreUserPasswordChangeForced) {
      events.trigger(qxCoreEventPasswordChangeForced, siteid)
    }
    if (marker === qxCoreUserNotFullySetup) events.trigger(qxCoreEventUserNotFullySetup, siteid)
    if (marker === qxCoreSitePolicyNotAgreed) {
      events.trigger(qxCoreEventSitePolicyNotAgreed, siteid)
    }
  }
}

/**
 * The filter settings of a call. They are part of the cache id, so that an editor never gets filtered
 * texts.
 */
function textSettings({ filter = true, rewriteurls = true }: PreSets): CallParams {
  return {
    ...(!filter && { [filterSetting]: false }),
    ...(!rewriteurls && { [rewriteUrlsSetting]: false }),
  }
}

function isMarker(failure: unknown): failure is ErrorMarker {
  return typeof failure === 'string' && Object.hasOwn(markerTexts, failure)
}
