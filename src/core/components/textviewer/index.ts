import type { Module } from '@/kernel/module'

/** One formatted text on a screen of its own, for what other screens show only the beginning of. */
export const textViewer: Module = {
  name: 'qx.core.textviewer',
  configure(qx) {
    qx.$qxNavigation.states.add({
      name: 'site.qx_textviewer',
      path: '/qx_textviewer',
      screen: () => import('./screens/index.vue'),
    })
  },
}
