import type { Services } from '@/kernel/services'
import { toSentGrade } from '../grades'
import type { GradingValues, Key, SentGrade } from './offline'

interface Graded extends Key {
  team?: number
}

/** The grades that this device has sent lately: they are no conflict for those that follow. */
export class SentGrades {
  constructor(
    private readonly qx: Services,
    private readonly siteId?: string,
  ) {}

  /** The sent grades of a participant, with those that went to the whole team. */
  async list(graded: Graded): Promise<SentGrade[]> {
    const journal = await this.qx.$qxaModAssignSync.journal(this.siteId)
    const lists = [keyOf(graded), teamKeyOf(graded)].map((key) => journal.listSent<SentGrade>(key))
    return (await Promise.all(lists)).flat()
  }

  /** Notes a grade. Call it before the grade is sent. */
  add(values: GradingValues & Graded): Promise<void> {
    return this.#note('addSent', values)
  }

  /** Notes that a grade has arrived, and forgets earlier ones, which the site no longer has. */
  settle(values: GradingValues & Graded): Promise<void> {
    return this.#note('settleSent', values)
  }

  async #note(how: 'addSent' | 'settleSent', values: GradingValues & Graded): Promise<void> {
    const { $qxaModAssignSync: sync, $qxSitesManager: sites } = this.qx
    const grader = (await sites.getSite(this.siteId)).getUserId()
    const key = values.applytoall ? teamKeyOf(values) : keyOf(values)
    await (await sync.journal(this.siteId))[how](key, toSentGrade(values, grader))
  }
}

const keyOf = ({ assignmentid, userid }: Graded) => `grade#${assignmentid}#${userid}`

const teamKeyOf = ({ assignmentid, team = 0 }: Graded) => `team grade#${assignmentid}#${team}`
