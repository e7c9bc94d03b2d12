import type { SyncRun } from '@/core/background/sync-run'
import { ActivitySync, type Synced } from '@/core/components/course/activity/sync/sync'
import { isRefusal } from '@/core/util/failures'
import type { WaitingAnswers } from './offline'
import { qxaModSurveyComponent } from './survey'
import type { SurveyAnswer } from './wire'

export const qxaModSurveyAutomSyncedEvent = 'qxa_mod_survey_autom_synced'

/** One user's answers to one survey. */
export interface SurveyItem {
  instance: number
  courseid: number
  userid: number
}

/** Sends a survey's answers: at once if it can, and otherwise later. */
export class SurveySync extends ActivitySync<SurveyItem> {
  override readonly component = qxaModSurveyComponent
  protected override readonly moduleName = 'survey'
  override readonly syncInterval = 0

  idOf({ instance, userid }: SurveyItem): string {
    return `${instance}#${userid}`
  }

  /** Resolves to true when the answers were sent, and to false when they wait. */
  async submitAnswers(item: SurveyItem, name: string, answers: SurveyAnswer[]): Promise<boolean> {
    const { instance: surveyid, courseid, userid } = item
    const siteId = this.qx.$qxSite.getId()
    const record = {
      surveyid,
      name,
      courseid,
      userid,
      answers,
      timecreated: Date.now(),
    }
    const { sent } = await this.sendOrKeep(item, {
      store: this.#store,
      replaces: { surveyid, userid },
      send: () => this.#send(record, siteId),
      keep: () => record,
    })
    return sent
  }

  protected async waitingItems(siteId: string): Promise<SurveyItem[]> {
    const records = await this.#store.list({}, siteId)
    return records.map(({ surveyid, courseid, userid }) => ({
      instance: surveyid,
      courseid,
      userid,
    }))
  }

  protected async work({ instance, userid }: SurveyItem, run: SyncRun) {
    const { siteId } = run
    await run.send(this.#store, await this.#store.list({ surveyid: instance, userid }, siteId), {
      send: (record) => this.#send(record, siteId),
      warning: ({ name }, error) => this.deletedWarning(name, error),
    })
  }

  protected async invalidate({ instance, courseid }: SurveyItem, siteId: string) {
    await this.qx.$qxaModSurvey.invalidateSurveyData(courseid, siteId)
    await this.qx.$qxaModSurvey.getSurveyById(courseid, instance, { siteId })
  }

  protected announce({ instance, userid }: SurveyItem, { siteId, warnings }: Synced) {
    const data = { siteid: siteId, surveyid: instance, userid, warnings }
    this.qx.$qxEvents.trigger(qxaModSurveyAutomSyncedEvent, data)
  }

  /** Answers that have arrived, but whose reply was lost, would be refused a second time. */
  async #send({ surveyid, courseid, userid, answers }: WaitingAnswers, siteId?: string) {
    const { $qxaModSurvey: surveys } = this.qx
    const send = () => surveys.submitAnswersOnline(surveyid, answers, siteId)
    const findSent = async () =>
      (await surveys.isDoneOnSite(courseid, surveyid, siteId)) || undefined
    const isWaiting = () => this.#store.has({ surveyid, userid }, siteId)
    const key = `${surveyid}#${userid}`
    // The site tells only that it has answers, not which. So no attempt is noted while it has some
    // already, and those of an earlier attempt are another version: it has to refuse these.
    const isFirst = !(await this.isUnconfirmed(key, siteId))
    const unlessRefused = (failure: unknown) => !isRefusal(failure) && Promise.reject(failure)
    if (isFirst && (await findSent().catch(unlessRefused))) return send()
    const write = { key, version: answers, send, findSent, isWaiting }
    return this.sendOnce<unknown, SurveyAnswer[]>(write, siteId)
  }

  get #store() {
    return this.qx.$qxaModSurveyOffline.answers
  }
}

declare module '@/core/events' {
  interface EventMap {
    [qxaModSurveyAutomSyncedEvent]: {
      siteid: string
      surveyid: number
      userid: number
      warnings: string[]
    }
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModSurveySync: SurveySync
  }
}
