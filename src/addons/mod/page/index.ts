/*
 * Registers the `page` activity with its service, its download handler and a screen loaded on
 * demand.
 */
import { defineActivity } from '@/core/components/course/activity/define'
import { Page } from './page'
import { PagePrefetch } from './prefetch'

export const page = defineActivity({
  type: 'page',
  services: { $qxaModPage: Page, $qxaModPagePrefetchHandler: PagePrefetch },
  screens: { index: () => import('./screens/index.vue') },
})
