import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'

/** A Web Lock that every window holds as long as it is open. */
export const openWindowLock = 'open window'

/** Empties the temporary folder, unless another window is open: a form there may still need its files. */
export async function clearTmpAtStart({ $qxFS: files }: Services): Promise<void> {
  const clear = (lock: Lock | null) => lock && files.clearTmpFolder()
  try {
    await navigator.locks.request(openWindowLock, { ifAvailable: true }, clear)
  } finally {
    const untilClosed = () => new Promise(() => {})
    navigator.locks
      .request(openWindowLock, { mode: 'shared' }, untilClosed)
      .catch(ignore('hold the lock of this window'))
  }
}
