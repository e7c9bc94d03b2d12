import type { Services } from '@/kernel/services'
import type { Params, ViewState } from '@/kernel/navigation/states'
import type { DBHandle, DatabaseSchema, StoreSchema } from './database'
import { addStore } from './database/schema'
import { readRedirect, storeRedirect, type Redirect } from './redirect/storage'
import { isOnThisMachine } from './util/urls'

const databaseName = 'VariruZududa'

/** How long a browser sign-in counts as under way when nothing ends it. */
const ssoTimeout = 10000

/** Pixels; the browser's own bars take fewer from the page. */
const leastKeyboardHeight = 150

/** Tells that the machine was online while this window has been open. */
const networkMark = 'qxHadNetwork'

/** What the browser tells of the connection; not every browser does. */
interface NetworkInformation {
  /** "cellular" in a browser; the shells of phones name its generation, such as "3g". */
  type?: string
}

/** The on-screen keyboard, in browsers that let a page steer it. */
interface VirtualKeyboard {
  show(): void
  hide(): void
}

/** What the application as a whole knows of itself and of the machine. */
export class Application {
  readonly #schema: DatabaseSchema = { stores: [] }
  #database: DBHandle | undefined
  #isReady = false
  #ssoSignIn: (PromiseWithResolvers<void> & { timer: number }) | undefined

  constructor(private readonly qx: Services) {
    void this.ready().then(() => (this.#isReady = true))
  }

  registerStores(stores: StoreSchema[]) {
    for (const store of stores) this.registerStore(store)
  }

  registerStore(store: StoreSchema) {
    addStore(this.#schema, store, '$qxApp')
  }

  getSchema(): DatabaseSchema {
    return this.#schema
  }

  /** The application's own database; every site has another one. */
  getDB(): DBHandle {
    this.#database ??= this.qx.$qxDB.getDB(databaseName, this.#schema)
    return this.#database
  }

  /** Resolves when the page has been read whole. */
  async initProcess(): Promise<void> {
    if (document.readyState !== 'loading') return
    await new Promise((resolve) => addEventListener('DOMContentLoaded', resolve, { once: true }))
  }

  ready(): Promise<void> {
    return this.qx.$qxInitDelegate.ready()
  }

  isReady(): boolean {
    return this.#isReady
  }

  /**
   * Offline only when the connection and the browser both say so. `address` is what the caller wants
   * to reach, the current site unless told otherwise: on a machine that never had a network, which
   * browsers call offline, its own servers answer all the same.
   */
  isOnline(address?: string): boolean {
    const type = this.#connection()?.type
    const hadNetwork = !!sessionStorage.getItem(networkMark)
    if (navigator.onLine || (!!type && type !== 'none' && type !== 'unknown')) {
      if (!hadNetwork) sessionStorage.setItem(networkMark, 'true')
      return true
    }
    return !hadNetwork && isOnThisMachine(address ?? this.qx.$qxSite.getURL() ?? '')
  }

  isNetworkAccessLimited(): boolean {
    return /^(cellular|[2-4]g)$/.test(this.#connection()?.type ?? '')
  }

  /** Whether the page runs in the desktop program's window. */
  isDesktop(): boolean {
    return this.qx.$qxHost.isAvailable
  }

  /** Whether the page runs on a phone or tablet, behind its own bridge. */
  isDevice(): boolean {
    // With "in", an element of that id in a text would do.
    return Object.hasOwn(window, 'device')
  }

  isTablet(): boolean {
    const wide = '(min-width: 768px) and (-webkit-min-device-pixel-ratio: 1)'
    return matchMedia(`only screen and ${wide}`).matches
  }

  canGetUserMedia(): boolean {
    return !!navigator.mediaDevices?.getUserMedia
  }

  canRecordMedia(): boolean {
    return 'MediaRecorder' in window
  }

  isKeyboardVisible(): boolean {
    const { height = innerHeight, scale = 1 } = visualViewport ?? {}
    return innerHeight - height * scale > leastKeyboardHeight
  }

  /** Opens the on-screen keyboard; false when the page has no hold of it. */
  openKeyboard(): boolean {
    this.#keyboard()?.show()
    return !!this.#keyboard()
  }

  closeKeyboard(): boolean {
    this.#keyboard()?.hide()
    return !!this.#keyboard()
  }

  createState(name: string, state: Omit<ViewState, 'name'>) {
    this.qx.$qxLog.getInstance('$qxApp').debug(`Adding new state: ${name}`)
    this.qx.$qxNavigation.states.add({ ...state, name })
  }

  startSSOAuthentication() {
    const timer = window.setTimeout(() => this.finishSSOAuthentication(), ssoTimeout)
    this.#ssoSignIn = { ...Promise.withResolvers<void>(), timer }
  }

  finishSSOAuthentication() {
    clearTimeout(this.#ssoSignIn?.timer)
    this.#ssoSignIn?.resolve()
    this.#ssoSignIn = undefined
  }

  isSSOAuthenticationOngoing(): boolean {
    return !!this.#ssoSignIn
  }

  async waitForSSOAuthentication(): Promise<void> {
    await this.#ssoSignIn?.promise
  }

  /** Remembers a screen over a reload of the page. */
  storeRedirect(siteId: string, state: string, params: Params | '') {
    storeRedirect(siteId, state, params)
  }

  /** The screen that was remembered last; an empty record when it cannot be read. */
  getRedirect(): Redirect {
    return readRedirect(this.qx.$qxLog.getInstance('$qxApp'))
  }

  #keyboard(): VirtualKeyboard | undefined {
    return (navigator as { virtualKeyboard?: VirtualKeyboard }).virtualKeyboard
  }

  #connection(): NetworkInformation | undefined {
    return (navigator as { connection?: NetworkInformation }).connection
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxApp: Application
  }
}
