import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { accountIdOf } from './fresh-view'
import type { Site } from './site'
import type { Subject } from './types'

export const qxCoreEventChanged = 'qx_changed'

declare module '@/core/events' {
  interface EventMap {
    /** Triggered in all windows, once the cached answers that the change outdates are invalidated. */
    [qxCoreEventChanged]: { siteid: string; subjects: readonly Subject[] }
  }
}

/**
 * Reloads what shows a change. A write names the subjects that it changes (`changes` of its options), a
 * feature the answers that show a subject (`shownBy`), and a screen what it shows (`shows` of
 * `useScreenData`).
 */
export class Changes {
  readonly #prefixes = new Map<Subject, string[]>()

  constructor(private readonly qx: Services) {}

  /** Registers the prefixes of the cache keys whose answers show a subject; by default the subject itself. */
  shownBy(subject: Subject, ...prefixes: string[]) {
    this.#prefixes.set(subject, [...(this.#prefixes.get(subject) ?? []), ...prefixes])
  }

  /** Invalidates the cached answers that show the subjects, and reloads their screens. Never rejects. */
  async note(site: Site, subjects: readonly Subject[]): Promise<void> {
    const prefixes = subjects.flatMap((subject) => this.#prefixes.get(subject) ?? `${subject}:`)
    const invalidate = (prefix: string) => site.invalidateWsCacheForKeyStartingWith(prefix)
    await Promise.all(prefixes.map(invalidate)).catch(ignore('invalidate what has changed'))
    this.tell(site.getId(), subjects)
  }

  /** Reloads screens after a change on the device alone: the cached answers stay valid. */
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
