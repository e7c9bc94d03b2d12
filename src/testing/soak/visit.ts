import { effectScope } from 'vue'
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { Reading } from '@/core/components/course/activity/service'
import { isRefusal } from '@/core/util/failures'
import { useModuleDownload } from '@/core/components/course/activity/download'
import type { ActivitySync, SyncItem } from '@/core/components/course/activity/sync/sync'
import type { User } from './kind'

/* What the screens of an activity with a player do around it, for the kinds of the soak test. */

export async function placeOf(qx: Services, moduleId: number) {
  const module = await qx.$qxCourse.getModule(moduleId)
  return { module, courseId: Number(module.course), site: await qx.$qxSitesManager.getSite() }
}

/** The start button: brings the download up to date, and tells whether the player may open. */
export async function beforePlaying(qx: Services, moduleId: number, hasWaiting: boolean) {
  const { module, courseId } = await placeOf(qx, moduleId)
  const scope = effectScope()
  const options = { size: false } as const
  const download = scope.run(() => useModuleDownload(qx, module, courseId, options))
  return download?.beforePlaying(hasWaiting).finally(() => scope.stop())
}

/** Reads the latest answer, as screens do, or a cached one if the site cannot be reached. */
export async function readFresh<T>(qx: Services, read: (how: Reading) => Promise<T>): Promise<T> {
  if (!qx.$qxApp.isOnline()) return read({ cache: 'any-age' })
  return read({ cache: 'never' }).catch((error) =>
    isRefusal(error) ? Promise.reject(error) : read({ cache: 'any-age' }),
  )
}

/**
 * Waits as long as a record of this second exists, since some records are told apart only by their second.
 */
export async function waitForNextSecond(hasOneNow: () => Promise<boolean>) {
  while (await hasOneNow()) await new Promise((resolve) => setTimeout(resolve, 100))
}

/**
 * Waits for the site's next second, by which it tells some records apart. The site cuts fractions off, where
 * `timestamp` rounds.
 */
export async function passSecond() {
  const second = () => Math.floor(Date.now() / 1000)
  const now = second()
  await waitForNextSecond(async () => second() === now)
}

/** Keeps synchronisations away from an item, as an open player does. */
export async function whileHolding<Item extends SyncItem, Extra>(
  { qx, siteId }: Pick<User, 'qx' | 'siteId'>,
  sync: ActivitySync<Item, Extra>,
  item: Item,
  play: () => Promise<unknown>,
) {
  const block = [sync.component, sync.idOf(item), 'player', siteId] as const
  qx.$qxSyncBlock.blockOperation(...block)
  try {
    await sync.waitForSync(sync.idOf(item), siteId)
    await play()
  } finally {
    qx.$qxSyncBlock.unblockOperation(...block)
  }
}

/** The index screen synchronises when it opens. Half the time the user has had it open already. */
export async function maybeSync<Item extends SyncItem, Extra>(
  { random }: Pick<User, 'random'>,
  sync: ActivitySync<Item, Extra>,
  item: Item,
) {
  if (random.chance(0.5)) await sync.sync(item).catch(ignore('synchronise'))
}
