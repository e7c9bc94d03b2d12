/*
 * Registers content packages as an activity with two services and one screen, whose code loads
 * when first needed.
 */
import { defineActivity } from '@/core/components/course/activity/define'
import { Imscp } from './imscp'
import { ImscpPrefetch } from './prefetch'

export const imscp = defineActivity({
  type: 'imscp',
  services: { $qxaModImscp: Imscp, $qxaModImscpPrefetchHandler: ImscpPrefetch },
  screens: { index: () => import('./screens/index.vue') },
})
