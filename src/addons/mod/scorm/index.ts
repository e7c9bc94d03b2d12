/*
 * Registers the SCORM activity by handing its services, offline stores, screens and row size to
 * defineActivity in one object, whose keys under `services` are the names by which the other code
 * reaches them.
 */
import { defineActivity } from '@/core/components/course/activity/define'
import { ScormHelper, sizeToDownload } from './helper'
import { offlineStores, ScormOffline } from './sync/offline'
import { ScormPrefetch } from './prefetch'
import { ScormService } from './scorm'
import { ScormSync } from './sync/sync'

/** SCORM 1.2 packages, which are downloaded and played on an origin of their own. */
export const scorm = defineActivity({
  type: 'scorm',
  services: {
    $qxaModScorm: ScormService,
    $qxaModScormHelper: ScormHelper,
    $qxaModScormOffline: ScormOffline,
    $qxaModScormPrefetchHandler: ScormPrefetch,
    $qxaModScormSync: ScormSync,
  },
  stores: offlineStores,
  screens: {
    // Imported inside a function, so the screen's code loads only when the function is called.
    index: () => import('./screens/index.vue'),
    player: () => import('./screens/player.vue'),
  },
  row: { size: sizeToDownload },
  gradeLink: true,
})
