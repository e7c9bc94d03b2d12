import type { Services } from '@/kernel/services'
import { tick } from '@/core/sites/calls/logical-clock'

/** Milliseconds: time to read a sentence. */
const noticeTime = 6000

/**
 * Call it before something is read anew, and the result afterwards. That says, once and briefly, if an
 * old answer stands in for what the site could not send. Offline, where old answers are what users
 * expect, it says nothing.
 */
export function watchOldAnswers({ $qxSite: site, $qxUtil: util }: Services): () => void {
  const start = tick()
  return () => {
    if (site.hasMissed(start)) void util.showToast('qx.core.maybeoutdated', true, noticeTime)
  }
}
