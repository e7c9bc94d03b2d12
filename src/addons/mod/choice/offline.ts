import type { Services } from '@/kernel/services'
import { WaitingStore } from '@/core/background/waiting-store'
import type { StoreSchema } from '@/core/database'
import { indexesOn } from '@/core/database/schema'

export const qxaModChoiceOfflineResponsesStore = 'qxa_mod_choice_offline_responses'

export const responsesSchema: StoreSchema = {
  name: qxaModChoiceOfflineResponsesStore,
  keyPath: ['choiceid', 'userid'],
  indexes: indexesOn('choiceid', 'courseid', 'userid', 'timecreated'),
}

/** A user's last answer to a choice, or the removal of one, that has not been sent yet. */
export interface WaitingResponse {
  choiceid: number
  /** The choice's name, for warnings. */
  name: string
  courseid: number
  userid: number
  /** Option ids. In a removal an empty list stands for all. */
  responses: number[]
  deleting: boolean
  /**
   * The options that the site had for the user when the form opened. Without them, no conflict is noticed.
   */
  basedOn?: number[]
  /** Milliseconds. */
  timecreated: number
}

export class ChoiceOffline {
  readonly responses: WaitingStore<WaitingResponse>

  constructor(qx: Services) {
    this.responses = new WaitingStore(qx, responsesSchema)
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModChoiceOffline: ChoiceOffline
  }
}
