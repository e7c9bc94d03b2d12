import { onUnmounted } from 'vue'
import { ignore } from '@/kernel/log'
import { useServices } from '@/kernel/vue'
import { qxCoreEventSyncWarningsStored } from '@/core/events'
import { useEvent } from '@/core/ui/events'
import { completeAll } from '@/core/util/promises'
import type { ActivitySync, Synced, SyncItem } from './sync/sync'

export interface ScreenSyncOptions<Item extends SyncItem, Extra> {
  /** Whether the screen shows this item. */
  shows(item: Item): boolean
  /** Called for every change to what the screen shows, also by other windows, before the screen reloads. */
  onSynced?(synced: Synced<Extra>, item: Item): void
  /** The language key of the message for a failure that has no text of its own. */
  failure?: string
}

/**
 * Synchronises for a screen, and shows the warnings. `useActivity` does this for an index screen;
 * other screens that show waiting work, such as a discussion, use it directly.
 */
export function useScreenSync<Item extends SyncItem, Extra>(
  service: ActivitySync<Item, Extra>,
  { shows, onSynced, failure = 'qx.core.errorsync' }: ScreenSyncOptions<Item, Extra>,
) {
  const { $qxSite: site, $qxUtil: util } = useServices()
  const siteId = site.getId()
  let running = 0
  let changes = 0

  const stop = service.onSynced(({ item, synced }) => {
    if (synced.siteId !== siteId || !shows(item)) return
    changes++
    onSynced?.(synced, item)
    void showWarnings(item)
  })
  onUnmounted(stop)
  // A run that has sent nothing can leave warnings, too, such as of work that the user has to change first.
  useEvent(qxCoreEventSyncWarningsStored, ({ siteid }) => {
    if (siteid === siteId && !running) void showWaitingWarnings()
  })

  async function listWaiting(): Promise<Item[]> {
    return (await service.listWaiting(siteId)).filter(shows)
  }

  const showWarnings = (...items: Item[]) =>
    service.showSyncWarnings(
      items.map((item) => service.warningsIdOf(item)),
      siteId,
    )

  /** The warnings about everything of the screen that waits, and about its own item. */
  async function showWaitingWarnings(...own: Item[]): Promise<boolean> {
    const waiting = await listWaiting().catch(ignore('list the waiting work', () => []))
    return showWarnings(...own, ...waiting)
  }

  async function syncWithWaiting(own: Item) {
    const others = (await listWaiting()).filter((item) => service.idOf(item) !== service.idOf(own))
    const runs = [own, ...others].map((item) => service.sync(item, { siteId, mayAsk: true }))
    await completeAll(runs)
  }

  /**
   * Synchronises the screen's own item and its other waiting items. Never rejects; resolves to whether
   * anything was sent or given up. Waits for a silent site only if the user has asked for the run.
   */
  async function sync(own: Item, showsFailure = false): Promise<boolean> {
    const before = changes
    running++
    if (showsFailure) await service.repeatSyncWarnings(service.warningsIdOf(own), siteId)
    const work = syncWithWaiting(own)
    work.catch(ignore('synchronise'))
    const [outcome] = await Promise.allSettled([showsFailure ? work : site.unlessSilent(work)])
    // Includes warnings of earlier runs in the background. They say more than the failure does.
    const hasWarned = await showWaitingWarnings(own)
    if (outcome.status === 'rejected' && showsFailure && !hasWarned) {
      util.showErrorModalDefault(outcome.reason, failure)
    }
    running--
    return changes > before
  }

  return { sync, hasWaiting: async () => (await listWaiting()).length > 0 }
}
