import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { accountIdOf } from './fresh-view'
import type { Site } from './site'
import type { Subject } from './types'

export const qxCoreEventChanged = 'qx_changed'

declare module '@/core/events' {
  interface EventMap {
    /** Triggered in all windows. The cached answers that show the subjects are invalidated by now. */
    [qxCoreEventChanged]: { siteid: string; subjects: readonly Subject[] }
  }
}

/**
 * Brings up to date what shows a change. A write names the subjects that it changes (`changes` of its options), a
 * feature names the answers that show a subject (`shownBy`), and a screen loads again by `shows` of `useScreenData`.
 */
export class Changes {
  readonly #prefixes = new Map<Subject, string[]>()

  constructor(private readonly qx: Services) {}

  /** Names answers by the beginnings of their cache keys. Those of a component need no naming. */
  shownBy(subject: Subject, ...prefixes: string[]) {
    this.#prefixes.set(subject, [...(this.#prefixes.get(subject) ?? []), ...prefixes])
  }

  /** Never rejects. */
  async note(site: Site, subjects: readonly Subject[]): Promise<void> {
    const prefixes = subjects.flatMap((subject) => this.#prefixes.get(subject) ?? `${subject}:`)
    const invalidate = (prefix: string) => site.invalidateWsCacheForKeyStartingWith(prefix)
    await Promise.all(prefixes.map(invalidate)).catch(ignore('invalidate what has changed'))
    this.tell(site.getId(), subjects)
  }

  /** For what has changed on the device only: the cached answers stay as they are, and no site is asked. */
  tell(siteId: string, subjects: readonly Subject[]) {
    const siteid = accountIdOf(siteId)
    this.qx.$qxEvents.triggerEverywhere(qxCoreEventChanged, { siteid, subjects })
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxChanges: Changes
  }
}
