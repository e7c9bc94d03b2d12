/*
 * Registers the `lti` activity: its service, its row extension, and a screen that is loaded on
 * demand.
 */
import { defineActivity } from '@/core/components/course/activity/define'
import { Lti } from './lti'
import { extendRow } from './row'

export const lti = defineActivity({
  type: 'lti',
  services: { $qxaModLti: Lti },
  screens: { index: () => import('./screens/index.vue') },
  row: { extend: extendRow },
})
