import { logFailure } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { isRefusal } from '@/core/util/failures'

/** Milliseconds before the second try, soon enough to be in time, and before each later one. */
const firstRetryDelay = 1000
const retryDelay = 5000

export interface HandIn {
  /** Makes one try to hand in. Resolves to false to be called again. */
  send(isFirst: boolean): Promise<boolean>
  /** Ends the tries, such as when the screen is gone. */
  isOpen(): boolean
  /** The language key for a failure without a text. */
  failure: string
}

/**
 * Hands in an attempt when its time is up. What was answered in time must not be lost with the connection, so
 * this tries until the site has taken or refused it. Until then, a message tells of the first failure.
 */
export async function handIn(qx: Services, { send, isOpen, failure }: HandIn): Promise<void> {
  const { promise: isOver, resolve: end } = Promise.withResolvers<void>()
  for (let isFirst = true; isOpen(); isFirst = false) {
    try {
      if (await send(isFirst)) break
    } catch (error) {
      const isRefused = isRefusal(error)
      if (isFirst || isRefused)
        qx.$qxUtil.showErrorModalDefault(error, failure, false, isRefused ? undefined : isOver)
      if (isRefused) break
      logFailure('The time is up, and the answers are not sent yet', error)
    }
    const delay = isFirst ? firstRetryDelay : retryDelay
    await new Promise<void>((resolve) => void qx.$qxClock.after(delay, resolve))
  }
  end()
}
