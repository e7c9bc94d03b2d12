import type {
  qxCoreSessionExpired,
  qxCoreSitePolicyNotAgreed,
  qxCoreUnicodeNotSupported,
  qxCoreUserDeleted,
  qxCoreUserNotFullySetup,
  qxCoreUserPasswordChangeForced,
} from '@/core/constants'

export type { SiteInfo } from './wire'

/** The parameters of a server function. */
export type CallParams = Record<string, unknown>

/** What a call rejects with when the state of the account or site prevents it. */
export type ErrorMarker =
  | typeof qxCoreSessionExpired
  | typeof qxCoreUserDeleted
  | typeof qxCoreUserPasswordChangeForced
  | typeof qxCoreUserNotFullySetup
  | typeof qxCoreSitePolicyNotAgreed
  | typeof qxCoreUnicodeNotSupported

/**
 * What a write can change: "grades", "completion", "timeline" or, by its component's name, such as "qxaNotes", all
 * that a feature reads for itself.
 */
export type Subject = string

type Switch = boolean | 0 | 1

/** How cached answers change, by cache key. Each function returns a changed copy. */
export type Amendments = Record<string, (cached: never) => unknown>

export interface AnswerOptions {
  /**
   * The JSON type that the answer must have, for functions that are not among the `Answers`. The default is an object,
   * which may be a list.
   */
  typeExpected?: 'object' | 'array' | 'number' | 'boolean'
  /** `false` for functions that may answer nothing; they then answer an empty record. */
  responseExpected?: boolean
}

/** Options of `read` and `write`. The cache options are for `read` alone. */
export interface PreSets extends AnswerOptions {
  /** For `write`: what is out of date once the call has ended, also if it has failed. */
  changes?: readonly Subject[]
  /**
   * For `write`: shows what was sent before the site has listed it. Returns, by cache key, how each of the cached
   * answers changes.
   */
  amends?(answer: never): Amendments
  /**
   * Send a text that is nothing but emoji as an empty one to a site that refuses them. For a user's answers
   * that cannot be changed any more: refusing one would hold back the others in the same request.
   */
  mayEmptyTexts?: boolean
  /** The parameters hold a password, which a plain hash as cache id would expose to guessing. */
  hasPassword?: boolean
  /** The key for invalidation: the component, a kind of data and ids, joined by ":". */
  cacheKey?: string
  /** Answer from the cache while it is fresh. On for `read`. */
  getFromCache?: Switch
  /**
   * Whether a cached answer locks the user out of something that may open at any moment. If `true`, the site
   * is asked first. If a text, the site is asked meanwhile, and the screen loads again if the text changes.
   */
  shutsOut?(answer: never): boolean | string
  /** Cache the answer. On for `read`. */
  saveToCache?: Switch
  /** Answer from the cache, however old, when the call fails. On for `read`. */
  emergencyCache?: Switch
  /**
   * Answer from the cache, however old. If the answer has expired, ask the site in the background, and load
   * the screen again if the new answer differs.
   */
  whileAsking?: Switch
  /** Accept a cached answer of any age. Always on while offline. */
  omitExpires?: Switch
  /** Find the cached answer by `cacheKey`, whatever the parameters. */
  getCacheUsingCacheKey?: Switch
  /** Like `getCacheUsingCacheKey`, but only when the call has failed. */
  getEmergencyCacheUsingCacheKey?: Switch
  /** Keep only the newest answer under `cacheKey`. */
  uniqueCacheKey?: Switch
  /**
   * For a download: accept no answer from before this moment of the logical clock, unless `omitExpires` is
   * set, and fail when an answer cannot be cached.
   */
  since?: number
  /** `false` asks for texts as their authors wrote them, as an editor needs them. */
  filter?: boolean
  /** `false` leaves file URLs in texts as the site stores them. */
  rewriteurls?: boolean
}

/** Options of a call with a token. */
export interface CallOptions extends AnswerOptions {
  siteurl: string
  wstoken: string
  /** Strip the characters that the site's database cannot store, such as emoji. */
  cleanUnicode?: boolean
  mayEmptyTexts?: boolean
  /** `false` sends every call; otherwise identical calls in flight share one request. */
  shared?: boolean
  /** Share no request that began before this moment of the logical clock. */
  since?: number
}

/** A site's settings by name. */
export type SiteConfig = Record<string, string>

/** A third-party sign-in (OAuth 2) that the site accepts. */
export interface IdentityProvider {
  name: string
  iconurl?: string
  /** The URL of the provider's login, with the provider's id in its query. */
  url: string
}

/** A site's configuration as known before sign-in. Flags are 1 or 0, or booleans. */
export interface PublicConfig {
  wwwroot: string
  /** The address to use instead where the site sets one. */
  httpswwwroot?: string
  sitename: string
  logourl?: string
  compactlogourl?: string
  authinstructions?: string
  /** "email" where people can sign up by e-mail. */
  registerauth?: string
  enablewebservices?: number | boolean
  enablemobilewebservice?: number | boolean
  maintenanceenabled?: number | boolean
  maintenancemessage?: string
  /** The login type; 2 and 3 sign in through a browser. */
  typeoflogin?: number
  launchurl?: string
  identityproviders?: IdentityProvider[]
  mobilecssurl?: string
  tool_mobile_disabledfeatures?: string
}

/** The result of checking for a site's additional mobile plug-in. */
export interface LocalMobileCheck {
  /** The login type: 2 the system's browser, 3 the in-app browser, 0 the site's own setting. */
  code: number
  /** The service to ask a token for; only when the plug-in answered. */
  service?: string
  coresupported?: boolean
  /** A language key. */
  warning?: string
}

export interface UploadTarget {
  siteurl: string
  token: string
}

export interface UploadOptions {
  fileKey: string
  fileName: string
  mimeType?: string
  /** "draft" when absent. */
  fileArea?: string
  /** The draft area to add to; 0 makes a new one. */
  itemId?: number
}

/** A file that the site has taken. */
export interface UploadedFile {
  itemid: number
  filename: string
  filepath: string
  url?: string
  [field: string]: unknown
}

export interface TransferProgress {
  loaded: number
  total: number
  lengthComputable: boolean
}
