/** Errors that the site layer turns into events. Each value is the constant's name. */
export const qxCoreSessionExpired = 'qxCoreSessionExpired'
export const qxCoreUserDeleted = 'qxCoreUserDeleted'
export const qxCoreUserPasswordChangeForced = 'qxCoreUserPasswordChangeForced'
export const qxCoreUserNotFullySetup = 'qxCoreUserNotFullySetup'
export const qxCoreSitePolicyNotAgreed = 'qxCoreSitePolicyNotAgreed'
export const qxCoreUnicodeNotSupported = 'qxCoreUnicodeNotSupported'

/** A failure that is not shown to the user. */
export const qxCoreDontShowError = 'qxCoreDontShowError'

/** A placeholder site id for screens that need no site. */
export const qxCoreNoSiteId = 'NoSite'

export const qxCoreSecondsYear = 31536000
export const qxCoreSecondsDay = 86400
export const qxCoreSecondsHour = 3600
export const qxCoreSecondsMinute = 60

export const qxCoreDownloaded = 'downloaded'
export const qxCoreDownloading = 'downloading'
export const qxCoreNotDownloaded = 'notdownloaded'
export const qxCoreOutdated = 'outdated'
export const qxCoreNotDownloadable = 'notdownloadable'

export type PackageStatus =
  | typeof qxCoreDownloaded
  | typeof qxCoreDownloading
  | typeof qxCoreNotDownloaded
  | typeof qxCoreOutdated
  | typeof qxCoreNotDownloadable

/** Bytes from which a download needs confirmation: on any connection, and on a metered one. */
export const qxCoreWifiDownloadThreshold = 104857600
export const qxCoreDownloadThreshold = 10485760
