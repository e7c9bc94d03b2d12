import type { Services } from '@/kernel/services'
import { copy } from '@/core/util/records'

/** How a write to a site fails: refused by the site itself (`wserror`), or lost on the way. */
export interface WriteFailure {
  error?: string
  wserror: boolean
}

/** Records that wait on the device to be sent. */
export interface WaitingRecords<R extends object> {
  /** The store of the site's database that holds them. */
  store: string
  /** The records as they were read. */
  records: R[]
  /** The name of the activity that a record belongs to. */
  nameOf(record: R): string
  /** Rejects with a `WriteFailure` when the site has refused the record or was not reached. */
  send(record: R): Promise<unknown>
  /** Removes what else belongs to a record that is gone, such as its files. */
  clean?(record: R): Promise<unknown>
}

type RefusalListener<R> = (record: R, error?: string) => void

/**
 * Sends records, all at once, and removes each once the site has taken or refused it. Any other failure
 * keeps the record, and so does a change that the user has made meanwhile. When all have ended, the
 * first such failure rejects with its text, if it has any.
 */
export async function sendWaiting<R extends object>(
  qx: Services,
  siteId: string,
  waiting: WaitingRecords<R>,
  onRefusal: RefusalListener<R>,
): Promise<void> {
  if (!qx.$qxApp.isOnline()) return Promise.reject()
  const database = await qx.$qxSitesManager.getSiteDb(siteId)
  const sendOne = async (record: R) => {
    // Whoever sends a record may complete it for that.
    const asRead = copy(record)
    const refusal = await refusalOf(() => waiting.send(record))
    if (!(await database.removeUnchanged(waiting.store, asRead))) return
    if (refusal) onRefusal(record, refusal.error)
    await waiting.clean?.(record).catch(() => {})
  }
  const outcomes = await Promise.allSettled(waiting.records.map(sendOne))
  const failed = outcomes.find((outcome) => outcome.status === 'rejected')
  if (failed) return Promise.reject(failed.reason)
}

async function refusalOf(send: () => Promise<unknown>): Promise<WriteFailure | undefined> {
  try {
    await send()
    return undefined
  } catch (failure) {
    const isFromWrite = typeof failure === 'object' && failure !== null && 'wserror' in failure
    const { error, wserror } = isFromWrite ? (failure as WriteFailure) : {}
    return wserror ? { error, wserror } : Promise.reject(error)
  }
}
