/*
 * Registers the `url` activity with its service, a screen loaded on demand and its row button.
 */
import { defineActivity } from '@/core/components/course/activity/define'
import { extendRow } from './row'
import { Url } from './url'

export const url = defineActivity({
  type: 'url',
  services: { $qxaModUrl: Url },
  screens: { index: () => import('./screens/index.vue') },
  row: { extend: extendRow },
})
