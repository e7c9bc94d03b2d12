/*
 * Declares the database activity to the app in one object: its services, its store for waiting
 * actions, its screens and its links. The keys under `services` are the names by which other code
 * reaches them on `qx`.
 */
import { defineActivity } from '@/core/components/course/activity/define'
import { Data } from './data'
import { FieldsDelegate } from './fields/delegate'
import { links } from './links'
import { actionsSchema, DataOffline } from './sync/offline'
import { DataPrefetch } from './prefetch'
import { DataSync } from './sync/sync'

/** The database activity: entries of typed fields, shown and edited through the teacher's templates. */
export const data = defineActivity({
  type: 'data',
  services: {
    $qxaModData: Data,
    $qxaModDataFieldsDelegate: FieldsDelegate,
    $qxaModDataOffline: DataOffline,
    $qxaModDataPrefetchHandler: DataPrefetch,
    $qxaModDataSync: DataSync,
  },
  stores: [actionsSchema],
  screens: {
    // Each screen is a dynamic import, so its code loads only when it is opened.
    index: () => import('./screens/index.vue'),
    entry: () => import('./screens/entry.vue'),
    edit: () => import('./screens/edit.vue'),
  },
  links,
})
