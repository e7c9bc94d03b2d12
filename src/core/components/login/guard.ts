import type { Services } from '@/kernel/services'
import type { Change, Guard } from '@/kernel/navigation/navigation'

/** Login states that need a current site. */
const screensOfAccounts = ['qx_login.reconnect', 'qx_login.sitepolicy']

interface Situation {
  isReady: boolean
  isSignedIn: boolean
  /** Whether the current account has to sign in again. */
  isLoggedOut: boolean
}

/**
 * Whether a navigation passes, needs a new login first, or is redirected to the start screen or the
 * site's initial page.
 */
export function judgeChange(
  state: string,
  { isReady, isSignedIn, isLoggedOut }: Situation,
): 'pass' | 'start' | 'site' | 'login' {
  if (!isReady) return state === 'qx_login.init' ? 'pass' : 'start'
  if (state.startsWith('redirect') || state.startsWith('qx_contentlinks')) return 'pass'
  const isLogin = state.startsWith('qx_login')
  const needsAccount = !isLogin || screensOfAccounts.includes(state)
  if (needsAccount === isSignedIn) return isLoggedOut && !isLogin ? 'login' : 'pass'
  return isSignedIn ? 'site' : 'start'
}

const startScreen: Change = { state: 'qx_login.init', root: true }

/** The route guard for authentication. */
export function makeGuard(qx: Services): Guard {
  return ({ state, params }) => {
    const { $qxLoginHelper: login, $qxSite: site } = qx
    const isReady = qx.$qxApp.isReady()
    const [isSignedIn, isLoggedOut] = [site.isLoggedIn(), site.isLoggedOut()]
    const verdict = judgeChange(state, { isReady, isSignedIn, isLoggedOut })
    if (verdict === 'pass') return undefined
    if (verdict === 'login') {
      login.isSiteLoggedOut(state, params)
      return false
    }
    if (verdict === 'site') {
      void login.goToSiteInitialPage()
      return false
    }
    if (!isReady) {
      const log = qx.$qxLog.getInstance('qxLogin')
      log.warn(`Forbidding state change to '${state}'. App is not ready yet.`)
    }
    return startScreen
  }
}
