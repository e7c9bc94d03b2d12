import type { SyncRun } from '@/core/background/sync-run'
import { ActivitySync, type Synced } from '@/core/components/course/activity/sync/sync'
import { deviceTime } from '@/core/util/times'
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

/** Sends a survey's answers, at once or when the site can be reached again. */
export class SurveySync extends ActivitySync<SurveyItem> {
  override readonly component = qxaModSurveyComponent
  protected override readonly moduleName = 'survey'
  override readonly syncInterval = 0

  idOf({ instance, userid }: SurveyItem): string {
    return `${instance}#${userid}`
  }

  /** Saves the user's answers. Resolves to true when they were sent, and to false when they wait. */
  async submitAnswers(item: SurveyItem, name: string, answers: SurveyAnswer[]): Promise<boolean> {
    const { instance: surveyid, courseid, userid } = item
    const siteId = this.qx.$qxSite.getId()
    const record = {
      surveyid,
      name,
      courseid,
      userid,
      answers,
      timecreated: deviceTime(),
    }
    const { sent } = await this.sendOrKeep(item, {
      store: this.#store,
      replaces: { surveyid, userid },
      // No form is shown while answers wait.
      shown: 'nothing',
      key: this.idOf(item),
      send: () => this.#send(record, siteId),
      toRecord: () => record,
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

  protected override readAgain({ instance, courseid }: SurveyItem, siteId: string) {
    return this.qx.$qxaModSurvey.getSurveyById(courseid, instance, { siteId })
  }

  protected announce({ instance, userid }: SurveyItem, { siteId, warnings }: Synced) {
    const data = { siteid: siteId, surveyid: instance, userid, warnings }
    this.qx.$qxEvents.trigger(qxaModSurveyAutomSyncedEvent, data)
  }

  /**
   * Sends the answers only once, since the site refuses a second time, even if its reply was lost. It tells
   * only whether it has answers of the user, not which.
   */
  #send(record: WaitingAnswers, siteId?: string) {
    const { $qxaModSurvey: surveys } = this.qx
    const { surveyid, courseid, userid, answers } = record
    const isDone = () => surveys.isDoneOnSite(courseid, surveyid, siteId)
    const write = {
      key: `${surveyid}#${userid}`,
      version: answers,
      readMark: isDone,
      async send() {
        await surveys.submitAnswersOnline(surveyid, answers, siteId)
        return true
      },
      findSent: async (_answers: SurveyAnswer[], wasDone?: unknown) =>
        wasDone === false && (await isDone()) ? [true] : [],
      isWaiting: () => this.#store.has({ surveyid, userid }, siteId),
    }
    return this.sendOnce(write, siteId)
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
