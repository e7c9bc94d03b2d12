/*
 * Gathers the general operations of the application in one object, reached as `$qxUtil`. Calls
 * that need state or dialogs go to one `Dialogs` and one `Opening`, both built in the constructor
 * from the same services. Other members pass the services on to plain functions, and helpers that
 * need none are assigned as they are. Some of those functions come back through `$qxUtil`, as
 * `confirmDownloadSize` does for its question, so a member replaced here also changes what they
 * do.
 */
import { resolveObject } from '@/kernel/resolve'
import type { Services } from '@/kernel/services'
import * as elements from '@/core/util/elements'
import { param } from '@/core/util/form'
import * as html from '@/core/util/html'
import * as numbers from '@/core/util/numbers'
import * as promises from '@/core/util/promises'
import * as records from '@/core/util/records'
import { sumFileSizes, type DownloadSize, type ListedFile } from '@/core/util/sizes'
import * as times from '@/core/util/times'
import { formatTree } from '@/core/util/trees'
import * as urls from '@/core/util/urls'
import { getCountryList, getCountryName } from './countries'
import { Dialogs } from './dialogs'
import { getDocsUrl } from './docs'
import { confirmDownloadSize, hasRepeatedFilenames } from './file-checks'
import * as input from './input'
import { Opening } from './opening'
import { executeOrderedPromises, type OrderedStep } from './ordered-steps'

/**
 * A facade over the general-purpose operations. Remote add-ons rely on these names. The members are
 * arrow functions, so that they can be destructured and passed as callbacks.
 */
export class Utilities {
  readonly #dialogs: Dialogs
  readonly #opening: Opening

  /**
   * Field initialisers run before this body, so `#dialogs` and `#opening` are still undefined
   * while the members below are created. The arrow functions read them only when called; a member
   * that took a method directly from `this.#dialogs` would throw during construction.
   */
  constructor(private readonly qx: Services) {
    this.#dialogs = new Dialogs(qx)
    this.#opening = new Opening(qx)
  }

  /**
   * Typing each member by the method it forwards to keeps the two signatures in step, defaults
   * included: an argument left out here is also left out there.
   */
  readonly showModalLoading: Dialogs['showModalLoading'] = (...args) =>
    this.#dialogs.showModalLoading(...args)
  readonly showModalLoadingWithTemplate: Dialogs['showModalLoadingWithTemplate'] = (...args) =>
    this.#dialogs.showModalLoadingWithTemplate(...args)
  /**
   * `Dialogs` calls its own `showModalLoading` and `showErrorModalDefault` in here, so replacing
   * those members on this object does not change `perform`.
   */
  readonly perform: Dialogs['perform'] = (...args) => this.#dialogs.perform(...args)
  readonly showToast: Dialogs['showToast'] = (...args) => this.#dialogs.showToast(...args)
  readonly copyToClipboard: Dialogs['copyToClipboard'] = (...args) =>
    this.#dialogs.copyToClipboard(...args)
  readonly showModal: Dialogs['showModal'] = (...args) => this.#dialogs.showModal(...args)
  /**
   * `confirmDownloadSize` and `userConfirms` ask through this member, so a test can answer for the
   * user by replacing it. `confirmDelete` does not: it uses the method inside `Dialogs`.
   */
  readonly showConfirm: Dialogs['showConfirm'] = (...args) => this.#dialogs.showConfirm(...args)
  readonly confirmDelete: Dialogs['confirmDelete'] = (...args) =>
    this.#dialogs.confirmDelete(...args)
  readonly showPrompt: Dialogs['showPrompt'] = (...args) => this.#dialogs.showPrompt(...args)
  readonly showErrorModal: Dialogs['showErrorModal'] = (...args) =>
    this.#dialogs.showErrorModal(...args)
  readonly showErrorModalDefault: Dialogs['showErrorModalDefault'] = (...args) =>
    this.#dialogs.showErrorModalDefault(...args)
  readonly isWebServiceError: Dialogs['isWebServiceError'] = (...args) =>
    this.#dialogs.isWebServiceError(...args)
  readonly blockLeaveView: Dialogs['blockLeaveView'] = (...args) =>
    this.#dialogs.blockLeaveView(...args)

  readonly openFile: Opening['openFile'] = (...args) => this.#opening.openFile(...args)
  readonly openOnlineFile: Opening['openOnlineFile'] = (...args) =>
    this.#opening.openOnlineFile(...args)
  readonly getMimeTypeFromUrl: Opening['getMimeTypeFromUrl'] = (...args) =>
    this.#opening.getMimeTypeFromUrl(...args)
  readonly getMimeType: Opening['getMimeType'] = (...args) => this.#opening.getMimeType(...args)
  readonly openInBrowser: Opening['openInBrowser'] = (...args) =>
    this.#opening.openInBrowser(...args)
  readonly openInApp: Opening['openInApp'] = (...args) => this.#opening.openInApp(...args)
  /**
   * A getter, since the value must be read from `Opening` at each access. Destructuring takes the
   * value of that moment, and a spread copy of this object lacks it, as accessors live on the
   * prototype.
   */
  get browserAccounts(): Opening['browserAccounts'] {
    return this.#opening.browserAccounts
  }

  get browserSession(): number {
    return this.#opening.browserSession
  }
  /**
   * Takes no arguments, so whatever a caller passes to it as a callback is dropped.
   */
  readonly endSession: Opening['endSession'] = () => this.#opening.endSession()
  readonly closeInAppBrowser: Opening['closeInAppBrowser'] = (...args) =>
    this.#opening.closeInAppBrowser(...args)

  /**
   * Parameters left undefined get their defaults in the function called. A bare number counts as
   * an incomplete total, so it always leads to a question: 0 gives the one for an unknown size,
   * and 5 MiB the one for a partial size, whatever `message` says. To have the thresholds decide,
   * pass an object with `total: true`.
   */
  readonly confirmDownloadSize = (
    size: DownloadSize | number,
    message?: string,
    unknownSizeMessage?: string,
    threshold?: number,
    limitedThreshold?: number,
  ) => confirmDownloadSize(this.qx, size, message, unknownSizeMessage, threshold, limitedThreshold)
  readonly executeOrderedPromises = (steps: OrderedStep[]) => executeOrderedPromises(this.qx, steps)
  /** The address of a file of the current site, with the token. */
  readonly fixPluginfileURL = (url?: string, token = '') =>
    this.qx.$qxSite.fixPluginfileURL(url, token)
  readonly focusElement = (element: HTMLElement) => input.focusElement(this.qx, element)
  readonly getCountryList = () => getCountryList(this.qx)
  readonly getCountryName = (code: string) => getCountryName(this.qx, code)
  /**
   * The first three characters of the release pick the folder: '4.1' becomes 41 and adds `41/`,
   * while '2.3' becomes 23, which is below 24 and adds none.
   */
  readonly getDocsUrl = (release?: string, page?: string) => getDocsUrl(this.qx, release, page)
  readonly hasRepeatedFilenames = (files: ListedFile[]) => hasRepeatedFilenames(this.qx, files)
  /**
   * A reported failure is looked up first and wins over both the platform and the user's setting.
   */
  readonly isRichTextEditorEnabled = () => input.isRichTextEditorEnabled(this.qx)
  /**
   * The failure is remembered for this services object, not for the whole page, so another
   * application instance keeps its editor. Nothing takes it back.
   */
  readonly reportRichTextEditorFailure = () => input.reportRichTextEditorFailure(this.qx)
  /**
   * Looks at the platform alone and so stays true after a reported failure; ask
   * `isRichTextEditorEnabled` before showing an editor. 'Android 4.4.2' is read as 4.4 and passes,
   * 4.3 does not.
   */
  readonly isRichTextEditorSupported = input.isRichTextEditorSupported
  readonly readJSONFile = async (url: string) => (await this.qx.$qxHttp.get(url)).data
  readonly resolveObject = (target: unknown, instantiate?: boolean) =>
    resolveObject(this.qx, target, instantiate)
  readonly supportsInputKeyboard = input.supportsInputKeyboard

  /**
   * The decimal separator is looked up at each call, so a change of language takes effect at once.
   * `unformatFloat` must use the same key, or it could not read back what this writes.
   */
  readonly formatFloat = (number: number | string | null | undefined) =>
    numbers.formatFloat(number, this.qx.$qxLang.instant('qx.core.decsep'))
  readonly unformatFloat = (text: unknown) =>
    numbers.unformatFloat(text, this.qx.$qxLang.instant('qx.core.decsep'))
  /**
   * The same result as `formatTimeInstant`, in a promise; an error thrown there becomes a
   * rejection.
   */
  readonly formatTime = async (seconds: number) => this.formatTimeInstant(seconds)
  readonly formatTimeInstant = (seconds: number) =>
    times.formatTimeSpan(seconds, (key) => this.qx.$qxLang.instant(key))

  // The pure helpers are listed for remote add-ons; our own code imports them from `core/util`.
  readonly getElementXY = elements.getElementXY
  /**
   * From here on members are the imported functions themselves. Replacing one on this object does
   * not affect code that imports it from `core/util`.
   */
  readonly scrollToElement = elements.scrollToElement
  readonly scrollToInputError = elements.scrollToInputError
  readonly isElementOutsideOfScreen = elements.isElementOutsideOfScreen
  readonly getElementHeight = elements.getElementHeight
  readonly getElementWidth = elements.getElementWidth
  readonly closest = elements.closest
  readonly getContentsOfElement = elements.getContentsOfElement
  readonly removeElement = elements.removeElement
  readonly replaceClassesInElement = elements.replaceClassesInElement
  readonly removeElementFromHtml = html.removeElementFromHtml
  readonly restoreSourcesInHtml = html.restoreSourcesInHtml
  readonly extractDownloadableFilesFromHtml = html.extractDownloadableFilesFromHtml
  readonly extractDownloadableFilesFromHtmlAsFakeFileObjects =
    html.extractDownloadableFilesFromHtmlAsFakeFileObjects
  readonly extractUrlsFromCSS = html.extractUrlsFromCSS
  readonly formatPixelsSize = numbers.formatPixelsSize
  readonly roundToDecimals = numbers.roundToDecimals
  readonly allPromises = promises.allPromises
  readonly filterEnabledSites = promises.filterEnabledSites
  readonly promiseFails = promises.promiseFails
  readonly promiseWorks = promises.promiseWorks
  readonly copy = records.copy
  readonly basicLeftCompare = records.basicLeftCompare
  readonly objectToArrayOfObjects = records.objectToArrayOfObjects
  readonly objectToArray = records.objectToArray
  readonly objectToKeyValueMap = records.objectToKeyValueMap
  readonly sameAtKeyMissingIsBlank = records.sameAtKeyMissingIsBlank
  readonly uniqueArray = records.uniqueArray
  readonly mergeArraysWithoutDuplicates = records.mergeArraysWithoutDuplicates
  readonly copyProperties = records.copyProperties
  readonly emptyArray = records.emptyArray
  readonly emptyObject = records.emptyObject
  readonly indexOfRegexp = records.indexOfRegexp
  readonly filterByRegexp = records.filterByRegexp
  readonly isFalseOrZero = records.isFalseOrZero
  readonly isTrueOrOne = records.isTrueOrOne
  readonly formatDuration = times.formatDuration
  readonly readableTimestamp = times.readableTimestamp
  readonly timestamp = times.timestamp
  readonly formatURL = urls.formatURL
  readonly isValidURL = urls.isValidURL
  readonly isAbsoluteURL = urls.isAbsoluteURL
  readonly isPluginFileUrl = urls.isPluginFileUrl
  readonly isThemeImageUrl = urls.isThemeImageUrl
  readonly isGravatarUrl = urls.isGravatarUrl
  readonly isDownloadableUrl = urls.isDownloadableUrl
  readonly extractUrlParams = urls.extractUrlParams
  readonly removeUrlParams = urls.removeUrlParams
  /**
   * The name on the right is the import, not this member, as a class field is reached only through
   * `this`. The same holds for the next two.
   */
  readonly formatTree = formatTree
  readonly param = param
  readonly sumFileSizes = sumFileSizes
}

/**
 * Adds only the type, so that `qx.$qxUtil` is known wherever `Services` is used; it creates no
 * instance.
 */
declare module '@/kernel/services' {
  interface Services {
    $qxUtil: Utilities
  }
}
