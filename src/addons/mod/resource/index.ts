/*
 * Registers the resource activity: its three services, a course row that needs the module's
 * contents, and an index screen whose code loads only on demand.
 */
import { defineActivity } from '@/core/components/course/activity/define'
import { ResourceHelper } from './helper'
import { ResourcePrefetch } from './prefetch'
import { Resource } from './resource'
import { extendRow } from './row'

export const resource = defineActivity({
  type: 'resource',
  services: {
    $qxaModResource: Resource,
    $qxaModResourceHelper: ResourceHelper,
    $qxaModResourcePrefetchHandler: ResourcePrefetch,
  },
  screens: { index: () => import('./screens/index.vue') },
  row: { needsContents: true, extend: extendRow },
})
