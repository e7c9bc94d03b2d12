import type { Services } from '@/kernel/services'

/** Size limits in bytes for automatic downloads: on any connection, and on an unmetered one. */
export const qxFilepoolDownloadThreshold = 2 * 1024 * 1024
export const qxFilepoolWifiDownloadThreshold = 20 * 1024 * 1024

/** The size limit on the present connection. */
export function getAutomaticLimit({ $qxApp: app }: Services): number {
  return app.isNetworkAccessLimited()
    ? qxFilepoolDownloadThreshold
    : qxFilepoolWifiDownloadThreshold
}

/** Milliseconds after which a download with a size limit is given up. */
export const maxLimitedDuration = 2 * 60_000
