import { ignore } from '@/kernel/log'
import type { SyncRun } from '@/core/background/sync-run'
import type { Shown } from '@/core/components/course/activity/sync/save'
import { ActivitySync, type Synced } from '@/core/components/course/activity/sync/sync'
import { lookUp, refuseWrite } from '@/core/util/failures'
import { isSameJson } from '@/core/util/records'
import { deviceTime } from '@/core/util/times'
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

/** What a choice's form was filled from. */
interface OpenedChoice extends Pick<WaitingResponse, 'basedOn'> {
  shown?: Shown<WaitingResponse>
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
  submitResponse(item: ChoiceItem, name: string, responses: number[], opened?: OpenedChoice) {
    return this.#save(item, { name, responses, deleting: false }, opened)
  }

  /** Removes all of the user's answers. Resolves like `submitResponse`. */
  deleteResponses(item: ChoiceItem, name: string, opened?: OpenedChoice) {
    return this.#save(item, { name, responses: [], deleting: true }, opened)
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
      send: (record) =>
        this.#send(record, run.siteId, () => this.#checkForConflict(record, run.siteId)),
      warning: ({ name }, error) => this.deletedWarning(name, error),
    })
  }

  protected override readAgain({ instance, courseid }: ChoiceItem, siteId: string) {
    return this.qx.$qxaModChoice.getChoiceById(courseid, instance, { siteId })
  }

  protected announce({ instance, userid }: ChoiceItem, { siteId, warnings }: Synced) {
    const data = { siteid: siteId, choiceid: instance, userid, warnings }
    this.qx.$qxEvents.trigger(qxaModChoiceAutomSyncedEvent, data)
  }

  async #save(
    item: ChoiceItem,
    response: Response & Pick<WaitingResponse, 'name'>,
    { basedOn, shown }: OpenedChoice = {},
  ) {
    const siteId = this.qx.$qxSite.getId()
    const place = { choiceid: item.instance, userid: item.userid }
    const courseid = item.courseid
    const record = { ...place, ...response, basedOn, courseid, timecreated: deviceTime() }
    const { sent } = await this.sendOrKeep(item, {
      store: this.#store,
      replaces: place,
      shown,
      key: this.idOf(item),
      send: () => this.#send(record, siteId),
      keep: async () => {
        const earlier = await this.#store.find(place, siteId)
        return earlier ? { ...record, basedOn: earlier.basedOn } : record
      },
    })
    return sent
  }

  /**
   * Once only: the site refuses to take a final answer again, even if its reply to the first was lost. One that is
   * given now is the user's newest, and needs no check.
   */
  async #send(record: WaitingResponse, siteId?: string, prepare?: () => Promise<void>) {
    const { $qxaModChoice: choices } = this.qx
    const { choiceid, userid, responses, deleting } = record
    const key = `${choiceid}#${userid}`
    const version: Response = { responses, deleting }
    const sent = await this.sentVersions(siteId)
    const write = {
      key,
      version,
      prepare,
      async send() {
        await sent.add(key, responses)
        await (deleting
          ? choices.deleteResponsesOnline(choiceid, responses, siteId)
          : choices.submitResponseOnline(choiceid, responses, siteId))
        await sent.settle(key, responses).catch(ignore('note what the site has'))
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

  /** Rejects when the user has since answered on another device. */
  async #checkForConflict(waiting: WaitingResponse, siteId?: string): Promise<void> {
    const { choiceid, userid, responses, basedOn } = waiting
    if (!basedOn) return
    const reading = this.qx.$qxaModChoice.getOptions(choiceid, { siteId, cache: 'never' })
    const options = await lookUp(reading)
    if (!options) return
    const sent = await (await this.sentVersions(siteId)).list<number[]>(`${choiceid}#${userid}`)
    const chosen = options.filter(({ checked }) => checked).map(({ id }) => id)
    // An option that the teacher has deleted took the user's answer with it.
    const isOffered = (wanted: number) => options.some(({ id }) => id === wanted)
    const isChosen = (ids: number[]) =>
      isSameJson(ids.filter(isOffered).toSorted(), chosen.toSorted())
    if ([basedOn, responses, ...sent].some(isChosen)) return
    await refuseWrite(this.qx.$qxLang.instant('qxa.mod_choice.warninganswerchanged'))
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
