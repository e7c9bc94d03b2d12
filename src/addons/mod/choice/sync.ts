/*
 * Sends a user's choice answers and removals to the site, or keeps them on the device for a later
 * run. Both public writes meet in `#save`, which gives `sendOrKeep` one way to send a response and
 * one way to turn it into a record. A sync run takes the stored records through `#sendWaiting`
 * instead. Both paths end in `#send`, which notes the answer in a journal before the request, and
 * `#compare` reads those notes to judge whether a response still has to go out.
 */
import type { SyncRun } from '@/core/background/sync-run'
import type { Shown } from '@/core/components/course/activity/sync/save'
import { ActivitySync, type Synced } from '@/core/components/course/activity/sync/sync'
import { lookUp, refuseWrite } from '@/core/util/failures'
import { deviceTime } from '@/core/util/times'
import { qxaModChoiceComponent } from './choice'
import type { WaitingResponse } from './offline'
import { compareWithSite } from './rules'

export const qxaModChoiceAutomSyncedEvent = 'qxa-mod_choice_autom_synced'

/** The part of a waiting response that the user can change. */
type Response = Pick<WaitingResponse, 'responses' | 'deleting'>

/**
 * The journal's key for one user's response. Choice 12 of user 3 gives `12#3`; without the
 * separator, it would be the same as choice 1 of user 23.
 */
const keyOf = ({ choiceid, userid }: WaitingResponse) => `${choiceid}#${userid}`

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

  /** Saves the user's answer. Resolves to true when it was sent, and to false when it waits. */
  submitResponse(item: ChoiceItem, name: string, responses: number[], opened?: OpenedChoice) {
    return this.#save(item, { name, responses, deleting: false }, opened)
  }

  /** Removes all of the user's answers. Resolves like `submitResponse`. */
  deleteResponses(item: ChoiceItem, name: string, opened?: OpenedChoice) {
    // `#send` goes by `deleting`, not by the empty list, to choose between removing and
    // submitting.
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
    // The site comes from the run, whereas `#save` asks for it itself, so every call on this path
    // has to pass it on.
    const records = await this.#store.list({ choiceid: instance, userid }, run.siteId)
    await run.send(this.#store, records, {
      send: (record) => this.#sendWaiting(record, run.siteId),
      // The name is stored with the record, so the warning can be written without reading the
      // choice.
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
    // Fixed before the first wait, so that the callbacks below look up, compare and send for one
    // and the same site.
    const siteId = this.qx.$qxSite.getId()
    // Identifies the stored record by choice and user alone. A second answer therefore replaces
    // the first one instead of waiting beside it.
    const place = { choiceid: item.instance, userid: item.userid }
    const courseid = item.courseid
    const record = { ...place, ...response, basedOn, courseid, timecreated: deviceTime() }
    const { sent } = await this.sendOrKeep(item, {
      store: this.#store,
      replaces: place,
      shown,
      send: async () => {
        // An answer that waits may have arrived without a reply. The site could refuse the same answer again.
        const mayBeThere = await this.#store.has(place, siteId)
        // With 'done' this returns as after a successful request. A 'conflict' is still sent here,
        // because the user is answering right now; only `#sendWaiting` refuses it. When nothing
        // waits, the comparison and its request are skipped.
        if (mayBeThere && (await this.#compare(record, siteId)) === 'done') return
        await this.#send(record, siteId)
      },
      toRecord: async () => {
        // Keeps the base of the record being replaced. If Thursday waits and Friday replaces it,
        // Friday's record still refers to the state that Thursday was based on, since Thursday
        // itself may never have reached the site.
        const earlier = await this.#store.find(place, siteId)
        return earlier ? { ...record, basedOn: earlier.basedOn } : record
      },
    })
    return sent
  }

  /** Sends a waiting response, unless the site has it: a final answer would be refused the second time. */
  async #sendWaiting(waiting: WaitingResponse, siteId: string): Promise<void> {
    // A 'done' passes both checks below, so the method resolves without a request, just as if the
    // response had been sent.
    const left = await this.#compare(waiting, siteId)
    if (left === 'conflict')
      return refuseWrite(this.qx.$qxLang.instant('qxa.mod_choice.warninganswerchanged'))
    if (left === 'send') await this.#send(waiting, siteId)
  }

  async #send(response: WaitingResponse, siteId?: string): Promise<void> {
    const { $qxaModChoice: choices } = this.qx
    const { choiceid, responses, deleting } = response
    const journal = await this.journal(siteId)
    // Has to come before the request: if the reply gets lost, this note is what lets a later
    // `#compare` take the attempt into account.
    await journal.addSent(keyOf(response), responses)
    await (deleting
      ? choices.deleteResponsesOnline(choiceid, responses, siteId)
      : choices.submitResponseOnline(choiceid, responses, siteId))
    // Reached only when the request has resolved. A failed one leaves the note unsettled.
    await journal.settleSent(keyOf(response), responses)
  }

  async #compare(response: WaitingResponse, siteId?: string) {
    // The comparison needs what the site holds now, so a stored answer must not serve.
    const how = { siteId, cache: 'never' } as const
    const options = await lookUp(this.qx.$qxaModChoice.getOptions(response.choiceid, how))
    const sent = await (await this.journal(siteId)).listSent<number[]>(keyOf(response))
    // Without options there is nothing to compare with, so the response goes out and the site
    // decides.
    return options ? compareWithSite(response, options, sent) : 'send'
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
