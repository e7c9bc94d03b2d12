import type { Module } from '@/kernel/module'

/** Shows in full a formatted text that another screen truncates. */
export const textViewer: Module = {
  name: 'qx.core.textviewer',
  configure(qx) {
    qx.$qxNavigation.states.add({
      name: 'site.qx_textviewer',
      path: '/qx_textviewer',
      openedBy: 'application',
      screen: () => import('./screens/index.vue'),
    })
  },
}
