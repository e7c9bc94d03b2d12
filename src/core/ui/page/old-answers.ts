import type { Services } from '@/kernel/services'
import { tick } from '@/core/sites/calls/logical-clock'

/** Milliseconds: time to read a sentence. */
const noticeTime = 6000

/**
 * Call it before something is read anew, and the returned function afterwards: it tells the user if an old
 * answer stands in for what the site could not or would not send. Offline, where users expect old answers, it
 * says nothing.
 */
export function watchOldAnswers(qx: Services): () => void {
  const { $qxLang: language, $qxSite: site, $qxText: texts, $qxUtil: util } = qx
  const start = tick()
  return () => {
    const missed = site.findMissed(start)
    if (!missed) return
    const notice = `${language.instant('qx.core.maybeoutdated')} ${texts.plain(missed.reason)}`
    void util.showToast(notice.trim(), false, noticeTime)
  }
}
