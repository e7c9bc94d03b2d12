import type { Module } from '@/kernel/module'

/** How people add sites and sign in. */
export const login: Module = {
  name: 'qx.core.login',
  configure(qx) {
    qx.$qxNavigation.states.add(
      { name: 'qx_login', path: '/qx_login', clearsHistory: true },
      { name: 'qx_login.init', path: '/init', screen: () => import('./screens/init.vue') },
    )
  },
}
