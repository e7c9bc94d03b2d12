import { defineActivity } from '@/core/components/course/activity/define'
import { qxCoreEventLogout, qxCoreEventSiteBack } from '@/core/events'
import { pageState } from './constants'
import { links } from './links'
import { newPagesSchema, WikiOffline } from './sync/offline'
import { WikiPrefetch } from './prefetch'
import { WikiSync } from './sync/sync'
import { Wiki } from './wiki'

/** Linked pages that a class, a group or one user writes. New pages can be written offline. */
export const wiki = defineActivity({
  type: 'wiki',
  services: {
    $qxaModWiki: Wiki,
    $qxaModWikiOffline: WikiOffline,
    $qxaModWikiPrefetchHandler: WikiPrefetch,
    $qxaModWikiSync: WikiSync,
  },
  stores: [newPagesSchema],
  screens: {
    index: () => import('./screens/index.vue'),
    edit: () => import('./screens/edit.vue'),
  },
  row: {
    extend(row, { qx, module, courseId }) {
      const params = { module, moduleid: module.id, courseid: courseId }
      row.action = () => qx.$qxNavigation.go(pageState, params)
    },
  },
  links,
  configure(qx) {
    qx.$qxUpdateManager.registerStep({
      version: 2017,
      site: () => import('./migration'),
      othersInBackground: true,
    })
  },
  run(qx) {
    const clear = () => qx.$qxaModWiki.clearSubwikiLists()
    qx.$qxEvents.on(qxCoreEventLogout, clear)
    // Forgets the lists of subwikis, which lack names that could not be read while the site did not answer.
    qx.$qxEvents.on(qxCoreEventSiteBack, clear)
  },
})
