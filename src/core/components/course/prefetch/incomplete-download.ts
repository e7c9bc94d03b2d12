import { ExpectedError } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { buildMessage, escapeHTML } from '@/core/text/markup'
import { qxLabelled, qxListed } from '@/core/ui/filters'
import { isAnswer, wordsFor } from '@/core/util/failures'
import { settleAll } from '@/core/util/promises'
import { ReadableError } from '@/core/util/refusal'

/**
 * Why a module is left out on purpose, in words for the user. The download of a whole course leaves out timed quizzes,
 * whose clock would start; a single download fails with it if the quiz cannot be attempted, and a synchronisation if a
 * lesson asks for a password.
 */
export class LeftOut extends ReadableError {}

/** A download of several modules that lacks some of them. */
export class IncompleteDownload extends ExpectedError {
  constructor(readonly missing: { name: string; reason: unknown }[]) {
    super('Some modules could not be downloaded.')
  }
}

/** Waits until all downloads have ended, and rejects with everything that is missing then. */
export async function completeDownloads(downloads: Iterable<PromiseLike<unknown>>): Promise<void> {
  const failed = (await settleAll(downloads)).filter((outcome) => outcome.status === 'rejected')
  if (!failed.length) return
  throw new IncompleteDownload(
    failed.flatMap(({ reason }) => (reason instanceof IncompleteDownload ? reason.missing : [])),
  )
}

/**
 * Names the missing modules, those with the same reason together. It is no error if the user may not have them, or
 * not without asking for them alone, as with a timed quiz.
 */
export function showMissing(qx: Services, { missing }: IncompleteDownload) {
  const { $qxLang: language, $qxText: text, $qxUtil: util } = qx
  const unexplained = language.instant('qx.core.errordownloading')
  const byReason = Map.groupBy(missing, ({ reason }) => wordsFor(reason) || unexplained)
  const lines = [...byReason].map(([reason, modules]) => {
    const names = modules.map(({ name }) => escapeHTML(text.plain(name)))
    return qxLabelled(qx, qxListed(qx, names), reason)
  })
  const isExpected = (reason: unknown) => reason instanceof LeftOut || isAnswer(reason)
  const hasFailed = !missing.length || missing.some(({ reason }) => !isExpected(reason))
  if (!hasFailed) return void util.showModal('qx.course.notdownloaded', buildMessage(lines))
  const failure = language.instant('qx.course.errordownloadingsection')
  util.showErrorModal(buildMessage([failure, ...lines]))
}
