import { isPlatform } from '@ionic/vue'
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { allPromises } from '@/core/util/promises'

/** What the operating system keeps in the application's folder. */
const systemEntries = [
  { platform: 'android', names: ['cache', 'files'] },
  { platform: 'ios', names: ['NoCloud'] },
] as const

/** Deletes the files of the application's first generation. Never fails. */
export async function clearAppFolder({ $qxFS: files }: Services): Promise<void> {
  const kept = systemEntries.find(({ platform }) => isPlatform(platform))?.names
  if (!kept || !files.isAvailable()) return
  const entries = await files.getDirectoryContents('').catch(ignore('list the old files'))
  const old = entries?.filter(({ name }) => !kept.some((keptName) => keptName === name))
  await allPromises(old?.map(({ name }) => files.removeDir(name))).catch(
    ignore('delete the old files'),
  )
}

/**
 * Cancels what an older version has scheduled. Features schedule their notifications again once the
 * application is ready. Never fails.
 */
export async function cancelAndroidNotifications(qx: Services): Promise<void> {
  const { $qxLocalNotifications: notifications, $qxLog: log } = qx
  if (!notifications.isAvailable() || !isPlatform('android')) return
  await notifications
    .cancelAll()
    .catch(() =>
      log.getInstance('$qxUpdateManager').error('Error cancelling Android notifications.'),
    )
}
