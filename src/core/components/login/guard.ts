import type { Services } from '@/kernel/services'
import type { Change, Guard } from '@/kernel/navigation/navigation'

/** Login states that need a current site. */
const screensOfAccounts = ['qx_login.reconnect', 'qx_login.sitepolicy']

/** Whether a navigation passes, or is redirected to the start screen or the site's initial page. */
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

/** The route guard for authentication. */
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
