import type { Services } from '@/kernel/services'

/**
 * Reads the site's part of a list that also has waiting work. A failure must not keep the user from that
 * work: it is shown, and `instead` takes the place of the site's part.
 */
export async function readBesideWaiting<T>(
  { $qxUtil: util }: Services,
  reading: Promise<T>,
  waiting: Promise<unknown[]>,
  instead: T,
): Promise<T> {
  const [read, waits] = await Promise.allSettled([reading, waiting])
  if (read.status === 'fulfilled') return read.value
  if (waits.status === 'rejected' || !waits.value.length) throw read.reason
  util.showErrorModalDefault(read.reason, 'qx.core.error')
  return instead
}
