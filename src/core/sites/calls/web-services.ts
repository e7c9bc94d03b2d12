import type { Job } from '@/kernel/job'
import { ignore, logFailure, type Logger } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { HttpAnswer } from '@/core/http'
import { Refusal } from '@/core/util/refusal'
import { param } from '@/core/util/form'
import { InFlight } from '@/core/util/in-flight'
import {
  contentTooLarge,
  judgeAjaxAnswer,
  judgeAnswer,
  judgeSyncAnswer,
  rejectWith,
  shapeOf,
  availabilityOf,
  type AjaxError,
} from './answers'
import { EmptyTextError, toCleanTexts, toTexts } from './parameters'
import type { ListedFile } from './received-file'
import { ResponseWatch } from './response-watch'
import { SharedRequests } from './shared-requests'
import { pageServer, SiteClocks } from './site-clocks'
import { Throttle } from './throttle'
import { downloadFile, uploadFile, type DownloadedFile } from './transfers'
import type {
  CallOptions,
  CallParams,
  TransferProgress,
  UploadedFile,
  UploadOptions,
  UploadTarget,
} from '../types'
import type { Answer } from '../wire'

/** The request timeout in milliseconds. */
export const qxWSTimeout = 30000

const tooManyRequests = 429

/** Seconds to wait after a 429 without a Retry-After header. */
const defaultRetryAfter = 5

interface AjaxOptions {
  siteurl: string
  responseExpected?: boolean
}

/** How `syncCall` fails. */
export interface SyncError {
  error: true
  message: string
}

/**
 * The transport for every call, download and upload. It knows no `Site`: callers pass the URL and the
 * token.
 */
export class WebServices {
  readonly #calls = new SharedRequests()
  readonly #fileHeaders = new InFlight<Promise<HttpAnswer['headers'] | undefined>>()
  /** Both maps have the sites' URLs as keys. */
  readonly #throttles = new Map<string, Throttle>()
  readonly #responses = new Map<string, ResponseWatch>()
  readonly #knownTypes = new Map<string, string>()
  readonly #clocks = new SiteClocks(async () => {
    const { $qxHost: host } = this.qx
    return host.isAvailable ? host.call('uptime') : this.#readPageServerTime()
  })

  constructor(private readonly qx: Services) {}

  /**
   * Calls a function of a site. Rejects with its refusal, one of our own texts, or an error marker.
   * Identical calls in flight share one request, unless `shared` is false.
   */
  async call<T>(method: string, data: CallParams, options: CallOptions): Promise<T> {
    if (!options?.wstoken || !options.siteurl) return this.#reject('qx.core.unexpectederror')
    if (!this.qx.$qxApp.isOnline(options.siteurl)) return this.#reject('qx.core.networkerrormsg')
    let params: CallParams
    try {
      const texts = options.cleanUnicode ? toCleanTexts(data, options.mayEmptyTexts) : toTexts(data)
      params = { ...texts, wsfunction: method }
    } catch (error) {
      if (!(error instanceof EmptyTextError)) throw error
      // Counts as a refusal: the site would refuse the emoji again. The advice keeps the work on the device.
      const text = this.qx.$qxLang.instant('qx.core.unicodenotsupportedcleanerror')
      return Promise.reject(new Refusal(text, 'refused', 'qx.core.warningemojirefused'))
    }
    const form = param({ ...params, wstoken: options.wstoken })
    const request = () => this.#post<T>(form, params, options)
    if (options.shared === false) return request()
    return this.#calls.share(`${options.siteurl}###${form}`, request, options.since)
  }

  /** The time in seconds by a site's clock; `siteTime` explains it. */
  getSiteTime(siteurl: string): number {
    return Math.floor(this.#clocks.now(siteurl) / 1000)
  }

  /**
   * `noteSiteTime` in `time.ts` explains it. A browser hides an answer's time unless the site exposes its
   * Date header.
   */
  noteSiteTime(siteurl: string, time: number, asked?: number) {
    this.#clocks.note(siteurl, time * 1000, asked)
  }

  /**
   * Reads the time of the page's own server. It stands in for that of sites whose `Date` header the browser
   * hides. The desktop program can read the header of every site.
   */
  async measurePageServer(): Promise<void> {
    if (this.qx.$qxHost.isAvailable) return
    const time = await this.#readPageServerTime()
    if (time) this.#clocks.measure(pageServer, time * 1000)
  }

  async #readPageServerTime(): Promise<number> {
    // No cache can make this time wrong: the service worker leaves HEAD requests alone, and others tell the
    // age of their copy.
    const { date = '', age = '0' } = await this.#head('config.json', {
      'Cache-Control': 'no-cache',
    })
    return Date.parse(date) / 1000 + Number(age)
  }

  /** A synchronous XMLHttpRequest: blocks the page until the site has answered. Never throws. */
  syncCall<T>(method: string, data: CallParams, options: CallOptions): T | SyncError {
    if (!options?.wstoken || !options.siteurl) return this.#syncError('qx.core.unexpectederror')
    if (!this.qx.$qxApp.isOnline(options.siteurl)) return this.#syncError('qx.core.networkerrormsg')
    const params = { ...toTexts(data), wsfunction: method, wstoken: options.wstoken }
    try {
      const request = { method: 'POST', url: endpoint(options.siteurl), data: params } as const
      const outcome = judgeSyncAnswer(this.qx.$qxHttp.requestSync(request).data, options, params)
      if ('answer' in outcome) return outcome.answer as T
      if ('failureKey' in outcome) return this.#syncError(outcome.failureKey)
      return { error: true, message: String(outcome.failure) }
    } catch (failure) {
      logFailure('A synchronous call failed', failure)
      const { data = '' } = failure as HttpAnswer
      const text = typeof data === 'string' ? data : JSON.stringify(data)
      return text ? { error: true, message: text } : this.#syncError('qx.core.serverconnection')
    }
  }

  /** Calls a function that needs no token. Rejects with an `AjaxError`. */
  async callAjax<Name extends string>(
    method: Name,
    data: CallParams,
    { siteurl, responseExpected }: AjaxOptions,
  ): Promise<Answer<Name>> {
    if (!siteurl) return this.#ajaxError('qx.core.unexpectederror', 0)
    if (!this.qx.$qxApp.isOnline(siteurl)) return this.#ajaxError('qx.core.networkerrormsg', 0)
    const calls = JSON.stringify([{ index: 0, methodname: method, args: toTexts(data) }])
    const url = `${siteurl}/lib/ajax/service.php`
    let body: unknown
    try {
      body = (await this.qx.$qxHttp.post(url, calls, { timeout: qxWSTimeout })).data
    } catch (failure) {
      const isMissing = (failure as HttpAnswer).status === 404
      return this.#ajaxError('qx.core.serverconnection', isMissing ? -1 : 0)
    }
    const outcome = judgeAjaxAnswer(body, responseExpected)
    if ('answer' in outcome) return outcome.answer as Answer<Name>
    const { error, errorcode } = outcome
    const available = availabilityOf(errorcode)
    if (!error) return this.#ajaxError('qx.core.serverconnection', available)
    const reason: AjaxError = { error, errorcode, available }
    return Promise.reject(reason)
  }

  /** Fetches a file into the application's folder, with `addExtension` under its real extension. */
  downloadFile(
    url: string,
    path: string,
    addExtension = false,
    listed?: ListedFile,
    onDoubt?: () => Promise<void>,
  ): Job<DownloadedFile, TransferProgress> {
    return downloadFile(this.qx, url, path, addExtension, listed, onDoubt)
  }

  /** Sends a file of the application into a draft area of the site. */
  uploadFile(
    uri: string,
    options: UploadOptions,
    target: UploadTarget,
  ): Job<UploadedFile, TransferProgress> {
    return uploadFile(this.qx, uri, options, target, this.#responsesOf(target?.siteurl))
  }

  /** A remote file's Content-Length, or -1. Never rejects. */
  async getRemoteFileSize(url: string): Promise<number> {
    const headers = await this.#readFileHeaders(url)
    return parseInt(headers?.['content-length'] ?? '', 10) || -1
  }

  /** A remote file's MIME type, or an empty string. Never rejects. */
  async getRemoteFileMimeType(url: string, ignoreCache = false): Promise<string> {
    const known = this.#knownTypes.get(url)
    if (known !== undefined && !ignoreCache) return known
    const headers = await this.#readFileHeaders(url)
    const type = headers?.['content-type']?.split(';')[0] ?? ''
    if (headers) this.#knownTypes.set(url, type)
    return type
  }

  #readFileHeaders(url: string) {
    return this.#fileHeaders.join(url, () =>
      this.#head(url).catch(ignore('read the headers of a file')),
    )
  }

  async #head(url: string, headers = {}): Promise<HttpAnswer['headers']> {
    const request = { method: 'HEAD', url, headers, timeout: qxWSTimeout } as const
    return (await this.qx.$qxHttp.request(request)).headers
  }

  /** Whether calls to a site have waited for a while, for an answer or until it takes calls again (429). */
  isSilent(siteurl: string): boolean {
    return !!this.#responses.get(siteurl)?.isSilent
  }

  /**
   * While a site answers 429, calls to it are queued, but no longer than for the request timeout. A call then
   * fails like one without a connection: its caller has cached data to show, or work to keep.
   */
  async #post<T>(form: string, params: CallParams, options: CallOptions): Promise<T> {
    const deadline = performance.now() + qxWSTimeout
    return this.#throttles.get(options.siteurl)?.isHolding
      ? this.#sendLater(form, params, options, deadline)
      : this.#send(form, params, options, deadline)
  }

  async #sendLater<T>(
    form: string,
    params: CallParams,
    options: CallOptions,
    deadline: number,
  ): Promise<T> {
    const turn = this.#throttleOf(options.siteurl).enter(deadline)
    const mayGo = await this.#responsesOf(options.siteurl).follow(turn, () => false)
    return mayGo
      ? this.#send(form, params, options, deadline)
      : this.#reject('qx.core.serverconnection')
  }

  #responsesOf(siteurl: string): ResponseWatch {
    const responses = this.#responses.get(siteurl) ?? new ResponseWatch()
    this.#responses.set(siteurl, responses)
    return responses
  }

  #throttleOf(siteurl: string): Throttle {
    const throttle = this.#throttles.get(siteurl) ?? new Throttle()
    this.#throttles.set(siteurl, throttle)
    return throttle
  }

  async #send<T>(
    form: string,
    params: CallParams,
    options: CallOptions,
    deadline: number,
  ): Promise<T> {
    const url = endpoint(options.siteurl)
    const sent = performance.now()
    const request = this.qx.$qxHttp
      .post(url, form, { timeout: qxWSTimeout, isIdempotent: options.shared })
      .catch((failure: HttpAnswer) => failure)
    const responses = this.#responsesOf(options.siteurl)
    const answer = await responses.follow(request, ({ status }) => !!status)
    if (answer.status === tooManyRequests) {
      this.#log.warn('Calls locked, trying later...')
      const seconds = parseInt(answer.headers['retry-after'] ?? '', 10) || defaultRetryAfter
      this.#throttleOf(options.siteurl).pause(seconds)
      return this.#sendLater(form, params, options, deadline)
    }
    // A refusal asks the user to shorten the text. With `mayEmptyTexts` they no longer can, so this counts as
    // a passing failure, and the work waits.
    if (answer.status === contentTooLarge && !options.mayEmptyTexts) {
      const text = this.qx.$qxLang.instant('qx.core.errortexttoolarge')
      return Promise.reject(new Refusal(text, 'refused', 'qx.core.warningtextrefused'))
    }
    if (!isSuccess(answer)) return this.#reject('qx.core.serverconnection')
    const siteTime = Date.parse(answer.headers.date ?? '')
    if (siteTime) this.#clocks.measure(options.siteurl, siteTime, sent)
    const outcome = judgeAnswer(answer.data, options, params)
    if ('answer' in outcome) return outcome.answer as T
    if ('failureKey' in outcome) {
      const types = `${typeof answer.data} where ${shapeOf(params, options)} was expected`
      this.#log.warn(`Unusable answer, ${types}: ${outcome.failureKey}`)
    }
    return rejectWith(outcome, this.qx.$qxLang)
  }

  get #log(): Logger {
    return this.qx.$qxLog.getInstance('$qxWS')
  }

  #reject(key: string): Promise<never> {
    return this.qx.$qxLang.translateAndReject(key)
  }

  #syncError(key: string): SyncError {
    return { error: true, message: this.qx.$qxLang.instant(key) }
  }

  #ajaxError(key: string, available: AjaxError['available']): Promise<never> {
    return this.#reject(key).catch((error: string) => {
      const reason: AjaxError = { error, errorcode: '', available }
      return Promise.reject(reason)
    })
  }
}

function isSuccess({ status }: HttpAnswer): boolean {
  return status >= 200 && status < 300
}

function endpoint(siteUrl: string): string {
  return `${siteUrl}/webservice/rest/server.php?kelvrawsrestformat=json`
}

declare module '@/kernel/services' {
  interface Services {
    $qxWS: WebServices
  }
}
