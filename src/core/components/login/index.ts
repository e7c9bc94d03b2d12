/*
 * Wires the sign-in screens into the application. `configure` registers them as navigation states
 * and adds the restoring of the session to the start-up processes, while `run` attaches the
 * listeners for account and browser events and the navigation guard. Screens other than the start
 * screen are imported only when they are opened.
 */
import type { Module } from '@/kernel/module'
import { qxInitDelegateMaxAddonPriority } from '@/core/start'
import { AccountEvents } from './account-events'
import { BrowserEvents } from './browser-events'
import { makeGuard } from './guard'
import { LoginHelper } from './helper'
import StartScreen from './screens/init.vue'

/** How people add sites and sign in. */
export const login: Module = {
  name: 'qx.core.login',
  services: { $qxLoginHelper: LoginHelper },
  configure(qx) {
    // Parent and child paths add up, so `/qx_login` and `/reconnect` give `#/qx_login/reconnect`,
    // with the params as its query.
    qx.$qxNavigation.states.add(
      { name: 'qx_login', path: '/qx_login', clearsHistory: true },
      // Not lazy, because every start shows it first.
      { name: 'qx_login.init', path: '/init', screen: async () => ({ default: StartScreen }) },
      { name: 'qx_login.sites', path: '/sites', screen: () => import('./screens/sites.vue') },
      { name: 'qx_login.site', path: '/site', screen: () => import('./screens/site.vue') },
      {
        name: 'qx_login.credentials',
        path: '/cred',
        params: { siteurl: '', username: '', urltoopen: '' },
        screen: () => import('./screens/credentials.vue'),
      },
      {
        name: 'qx_login.reconnect',
        path: '/reconnect',
        params: { siteurl: '', username: '', siteid: '' },
        screen: () => import('./screens/reconnect.vue'),
      },
      {
        name: 'qx_login.email_signup',
        path: '/email_signup',
        params: { siteurl: '' },
        screen: () => import('./screens/email-signup.vue'),
      },
      {
        name: 'qx_login.sitepolicy',
        path: '/sitepolicy',
        params: { siteid: '' },
        screen: () => import('./screens/site-policy.vue'),
      },
    )
    qx.$qxInitDelegate.registerProcess(
      'qxLogin',
      () => qx.$qxSitesManager.restoreSession(),
      qxInitDelegateMaxAddonPriority + 200,
    )
  },
  run(qx) {
    // `BrowserEvents` gets the very object that is listening already, so both work on one state.
    const account = new AccountEvents(qx)
    account.listen()
    new BrowserEvents(qx, account).listen()
    qx.$qxNavigation.guard(makeGuard(qx))
  },
}
