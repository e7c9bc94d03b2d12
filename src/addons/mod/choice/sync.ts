import type { SyncRun } from '@/core/background/sync-run'
import { ActivitySync, type Synced } from '@/core/components/course/activity/sync/sync'
import { qxaModChoiceComponent } from './choice'
import type { WaitingResponse } from './offline'
import { showsResponse } from './rules'

export const qxaModChoiceAutomSyncedEvent = 'qxa-mod_choice_autom_synced'

/** One user's response to one choice. */
export interface ChoiceItem {
  instance: number
  courseid: number
  userid: number
}

/** Sends answers and removals: at once if it can, and otherwise later. */
export class ChoiceSync extends ActivitySync<ChoiceItem> {
  override readonly component = qxaModChoiceComponent
  protected override readonly moduleName = 'choice'
  override readonly syncInterval = 0

  idOf({ instance, userid }: ChoiceItem): string {
    return `${instance}#${userid}`
  }

  /** Resolves to true when the answer was sent, and to false when it waits. */
  submitResponse(item: ChoiceItem, name: string, responses: number[]): Promise<boolean> {
    return this.#save(item, { name, responses, deleting: false })
  }

  /** The same for removing all of the user's answers. */
  deleteResponses(item: ChoiceItem, name: string): Promise<boolean> {
    return this.#save(item, { name, responses: [], deleting: true })
  }

  protected async waitingItems(siteId: string): Promise<ChoiceItem[]> {
    const records = await this.#store.list({}, siteId)
    return records.map(({ choiceid, courseid, userid }) => ({
      instance: choiceid,
      courseid,
      userid,
    }))
  }

  protected async work({ instance, userid }: ChoiceItem, run: SyncRun) {
    const records = await this.#store.list({ choiceid: instance, userid }, run.siteId)
    await run.send(this.#store, records, {
      send: (record) => this.#send(record, run.siteId),
      warning: ({ name }, error) => this.deletedWarning(name, error),
    })
  }

  protected async invalidate({ instance, courseid }: ChoiceItem, siteId: string) {
    await this.qx.$qxaModChoice.invalidateChoice(courseid, instance, siteId)
    await this.qx.$qxaModChoice.getChoiceById(courseid, instance, { siteId })
  }

  protected announce({ instance, userid }: ChoiceItem, { siteId, warnings }: Synced) {
    const data = { siteid: siteId, choiceid: instance, userid, warnings }
    this.qx.$qxEvents.trigger(qxaModChoiceAutomSyncedEvent, data)
  }

  async #save(
    item: ChoiceItem,
    response: Pick<WaitingResponse, 'name' | 'responses' | 'deleting'>,
  ) {
    const siteId = this.qx.$qxSite.getId()
    const key = { choiceid: item.instance, userid: item.userid }
    const record = { ...key, ...response, courseid: item.courseid, timecreated: Date.now() }
    const { sent } = await this.sendOrKeep(item, {
      store: this.#store,
      replaces: key,
      send: () => this.#send(record, siteId),
      keep: () => record,
    })
    return sent
  }

  /** A final answer that has arrived, but whose reply was lost, would be refused a second time. */
  #send(record: WaitingResponse, siteId?: string) {
    const { $qxaModChoice: choices } = this.qx
    const { choiceid, userid, responses, deleting } = record
    const send = () =>
      deleting
        ? choices.deleteResponsesOnline(choiceid, responses, siteId)
        : choices.submitResponseOnline(choiceid, responses, siteId)
    const findSent = async () =>
      showsResponse(await choices.getOptions(choiceid, { siteId, cache: 'never' }), record) ||
      undefined
    const isWaiting = () => this.#store.has({ choiceid, userid }, siteId)
    const key = `${choiceid}#${userid}`
    return this.sendOnce<unknown>({ key, send, findSent, isWaiting }, siteId)
  }

  get #store() {
    return this.qx.$qxaModChoiceOffline.responses
  }
}

declare module '@/core/events' {
  interface EventMap {
    [qxaModChoiceAutomSyncedEvent]: {
      siteid: string
      choiceid: number
      userid: number
      warnings: string[]
    }
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModChoiceSync: ChoiceSync
  }
}
