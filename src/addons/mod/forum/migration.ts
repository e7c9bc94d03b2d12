/*
 * Applies upgradePost to the waiting discussions and replies of one site.
 */
import type { Services } from '@/kernel/services'
import type { Site } from '@/core/sites/site'
import {
  qxaModForumOfflineDiscussionsStore,
  qxaModForumOfflineRepliesStore,
  upgradePost,
  type WaitingPost,
} from './sync/offline'

/** Rewrites the waiting posts in the current format. */
export async function migrateSite(_qx: Services, site: Site): Promise<void> {
  const stores = [qxaModForumOfflineDiscussionsStore, qxaModForumOfflineRepliesStore]
  // Both stores are rewritten side by side; if either fails, the whole migration rejects.
  await Promise.all(
    stores.map((store) => site.getDb().changeAll<WaitingPost>(store, [], upgradePost)),
  )
}
