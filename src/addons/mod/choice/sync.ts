import type { SyncRun } from '@/core/background/sync-run'
import type { Shown } from '@/core/components/course/activity/sync/save'
import type { Origin } from '@/core/components/course/activity/sync/attempts'
import { ActivitySync, type Synced } from '@/core/components/course/activity/sync/sync'
import { qxaModChoiceComponent } from './choice'
import type { WaitingResponse } from './offline'
import { showsResponse } from './rules'

export const qxaModChoiceAutomSyncedEvent = 'qxa-mod_choice_autom_synced'

/** The part of a waiting response that the user can change. */
type Response = Pick<WaitingResponse, 'responses' | 'deleting'>

/** One user's response to one choice. */
export interface ChoiceItem {
  instance: number
  courseid: number
  userid: number
}

/** Sends answers and removals, at once or when the site can be reached again. */
export class ChoiceSync extends ActivitySync<ChoiceItem> {
  override readonly component = qxaModChoiceComponent
  protected override readonly moduleName = 'choice'
  override readonly syncInterval = 0

  idOf({ instance, userid }: ChoiceItem): string {
    return `${instance}#${userid}`
  }

  /** Resolves to true when the answer was sent, and to false when it waits. */
  submitResponse(
    item: ChoiceItem,
    name: string,
    responses: number[],
    shown?: Shown<WaitingResponse>,
  ): Promise<boolean> {
    return this.#save(item, { name, responses, deleting: false }, shown)
  }

  /** Removes all of the user's answers. Resolves like `submitResponse`. */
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
      send: (record) => this.#send(record, 'record', run.siteId),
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
    response: Response & Pick<WaitingResponse, 'name'>,
    shown?: Shown<WaitingResponse>,
  ) {
    const siteId = this.qx.$qxSite.getId()
    const place = { choiceid: item.instance, userid: item.userid }
    const record = { ...place, ...response, courseid: item.courseid, timecreated: Date.now() }
    const { sent } = await this.sendOrKeep(item, {
      store: this.#store,
      replaces: place,
      shown,
      key: this.idOf(item),
      send: () => this.#send(record, 'form', siteId),
      keep: () => record,
    })
    return sent
  }

  /** Once only: the site refuses to take a final answer again, even if its reply to the first was lost. */
  #send(
    { choiceid, userid, responses, deleting }: WaitingResponse,
    origin: Origin,
    siteId?: string,
  ) {
    const { $qxaModChoice: choices } = this.qx
    const version: Response = { responses, deleting }
    const write = {
      key: `${choiceid}#${userid}`,
      version,
      origin,
      async send() {
        await (deleting
          ? choices.deleteResponsesOnline(choiceid, responses, siteId)
          : choices.submitResponseOnline(choiceid, responses, siteId))
        return version
      },
      async findSent(response: Response) {
        const options = await choices.getOptions(choiceid, { siteId, cache: 'never' })
        return showsResponse(options, response) ? [response] : []
      },
      isWaiting: () => this.#store.has({ choiceid, userid }, siteId),
    }
    return this.sendOnce(write, siteId)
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
