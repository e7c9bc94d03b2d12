import type { Services } from '@/kernel/services'
import type { Change, Guard } from '@/kernel/navigation/navigation'

/** Sign-in screens that belong to an account which is signed in. */
const screensOfAccounts = ['qx_login.reconnect', 'qx_login.sitepolicy']

/**
 * What becomes of a change to a screen: it passes, or the start screen or the site's first page
 * opens in its place.
 */
export function judgeChange(
  state: string,
  { isReady, isSignedIn }: { isReady: boolean; isSignedIn: boolean },
): 'pass' | 'start' | 'site' {
  if (!isReady) return state === 'qx_login.init' ? 'pass' : 'start'
  if (state.startsWith('redirect') || state.startsWith('qx_contentlinks')) return 'pass'
  const needsAccount = !state.startsWith('qx_login') || screensOfAccounts.includes(state)
  if (needsAccount === isSignedIn) return 'pass'
  return isSignedIn ? 'site' : 'start'
}

const startScreen: Change = { state: 'qx_login.init', root: true }

/** Keeps every change of screen in line with who is signed in. */
export function makeGuard(qx: Services): Guard {
  return ({ state }) => {
    const isReady = qx.$qxApp.isReady()
    const verdict = judgeChange(state, { isReady, isSignedIn: qx.$qxSite.isLoggedIn() })
    if (verdict === 'pass') return undefined
    if (verdict === 'site') {
      void qx.$qxLoginHelper.goToSiteInitialPage()
      return false
    }
    if (!isReady) {
      const log = qx.$qxLog.getInstance('qxLogin')
      log.warn(`Forbidding state change to '${state}'. App is not ready yet.`)
    }
    return startScreen
  }
}

/**
 * Shows a plain page in place of a site's screens that the application does not have, such as one of
 * an add-on that the site no longer brings.
 */
export function replaceMissing(qx: Services): Guard {
  return (change) => {
    const { state } = change
    if (!state.startsWith('site.') || qx.$qxNavigation.states.get(state)?.screen) return undefined
    qx.$qxLog.getInstance('qxLogin').warn(`State doesn't exist: ${state}`)
    return { ...change, state: 'site.welcome', params: {} }
  }
}
