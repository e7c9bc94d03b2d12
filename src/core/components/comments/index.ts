/*
 * Registers the comments service and the route of the viewer, whose parameters carry the fields of
 * a `CommentArea` and a title.
 */
import type { Module } from '@/kernel/module'
import { Comments } from './comments'

/** Shows the comments on an item of an activity. */
export const comments: Module = {
  name: 'qx.core.comments',
  services: { $qxComments: Comments },
  configure(qx) {
    qx.$qxNavigation.states.add({
      name: 'site.qx_commentviewer',
      path: '/qx_commentviewer',
      params: {
        contextLevel: null,
        instanceId: null,
        component: null,
        itemId: null,
        area: null,
        page: null,
        title: null,
      },
      // Imported on demand, so the viewer's code stays out of the initial load.
      screen: () => import('./screens/viewer.vue'),
    })
  },
}
