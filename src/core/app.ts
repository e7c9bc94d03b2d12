import type { Services } from '@/kernel/services'
import type { Params, ViewState } from '@/kernel/navigation/states'
import type { DBHandle, DatabaseSchema, StoreSchema } from './database'
import { addStore } from './database/schema'
import { readRedirect, storeRedirect, type Redirect } from './redirect/storage'
import { isOnThisMachine } from './util/urls'

const databaseName = 'VariruZududa'

/** Milliseconds after which an unfinished SSO login no longer counts as ongoing. */
const ssoTimeout = 10000

/** Pixels. A viewport that shrinks by less makes room for a toolbar of the browser, not for a keyboard. */
const minKeyboardHeight = 150

/** A sessionStorage key, set once this window has been online. */
const hadNetworkKey = 'qxHadNetwork'

/** The Network Information API, which not every browser has. */
interface NetworkInformation {
  /** "cellular" in a browser; native mobile shells give the generation, such as "3g". */
  type?: string
}

/** The VirtualKeyboard API, which not every browser has. */
interface VirtualKeyboard {
  show(): void
  hide(): void
}

/** `window.device`, as native mobile shells define it. */
export interface DeviceRecord {
  name?: string
  bridgeVersion?: string
  platform?: string
  version?: string
  model?: string
  uuid?: string
}

/** Application-wide state: the database, readiness, connectivity and the platform. */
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
    addStore(this.#schema, store, this.qx.$qxLog.getInstance('$qxApp'))
  }

  getSchema(): DatabaseSchema {
    return this.#schema
  }

  /** The application's own database; every site has another one. */
  getDB(): DBHandle {
    this.#database ??= this.qx.$qxDB.getDB(databaseName, this.#schema)
    return this.#database
  }

  /** Resolves once the DOM has been parsed. */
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
   * Offline only when `navigator.onLine` and the connection type agree. On a device that has had no network
   * since the start, a site on the same machine still counts as online. `address` is the URL of the site in
   * question, by default the current one.
   */
  isOnline(address?: string): boolean {
    const type = this.#connection()?.type
    const hadNetwork = !!sessionStorage.getItem(hadNetworkKey)
    if (navigator.onLine || (!!type && type !== 'none' && type !== 'unknown')) {
      if (!hadNetwork) sessionStorage.setItem(hadNetworkKey, 'true')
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

  /** Whether the page runs in a native mobile shell, whose bridge defines `window.device`. */
  isDevice(): boolean {
    // hasOwn, not `in`: an element with id="device" would shadow it (DOM clobbering).
    return Object.hasOwn(window, 'device')
  }

  getDevice(): DeviceRecord | undefined {
    return this.isDevice() ? (window as { device?: DeviceRecord }).device : undefined
  }

  isTablet(): boolean {
    return matchMedia('only screen and (min-width: 768px)').matches
  }

  canGetUserMedia(): boolean {
    return !!navigator.mediaDevices?.getUserMedia
  }

  canRecordMedia(): boolean {
    return 'MediaRecorder' in window
  }

  isKeyboardVisible(): boolean {
    const { height = innerHeight, scale = 1 } = visualViewport ?? {}
    return innerHeight - height * scale > minKeyboardHeight
  }

  /** Opens the on-screen keyboard. Returns false without the VirtualKeyboard API. */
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

  /** Stores a screen to open after the page has reloaded. */
  storeRedirect(siteId: string, state: string, params: Params | '') {
    storeRedirect(siteId, state, params)
  }

  /** The stored redirect; empty when it cannot be read. */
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
