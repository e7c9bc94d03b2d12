import type { Services } from '@/kernel/services'
import { EnabledCache } from '@/core/sites/enabled-cache'
import { qxUserEventProfileRefreshed } from './constants'

/**
 * Remembers whether a profile entry applies to a user in a course, where only the site can tell. An
 * answer lasts until that profile is refreshed or the user signs out.
 */
export class ProfileEntryCache extends EnabledCache {
  constructor(qx: Services) {
    super(qx)
    qx.$qxEvents.on(qxUserEventProfileRefreshed, ({ courseid, userid }) =>
      this.clear(courseid, userid),
    )
  }

  /** The remembered answer, or else the one of `ask`, which is then remembered unless it rejects. */
  get(courseId: number, userId: number, ask: () => Promise<boolean>): Promise<boolean> {
    return this.at(courseId, userId).get(ask)
  }

  /** Forgets one answer, or all of them unless both ids are given. */
  override clear(courseId?: number, userId?: number) {
    if (courseId && userId) this.at(courseId, userId).forget()
    else super.clear()
  }
}
