import { computed, reactive, shallowRef } from 'vue'
import { ignore } from '@/kernel/log'
import type { View } from '@/kernel/navigation/view'
import type { Services } from '@/kernel/services'
import type { PublicConfig } from '@/core/sites/types'
import { warningTime } from './account-events'
import { needsOtherPassword } from './accounts'
import { allowsSignup } from './signup'
import { qxCoreLoginSiteCheckedEvent, qxCoreLoginSiteUncheckedEvent } from './events'

export interface CredentialsParams {
  siteurl: string
  username?: string
  /** A link that the user wanted to open in the first place. */
  urltoopen?: string
  siteconfig?: PublicConfig
}

/** The state and actions of the credentials screen. */
export function useCredentials(qx: Services, view: View<CredentialsParams>) {
  const { $qxEvents: events, $qxLoginHelper: login, $qxSitesManager: sites, $qxUtil: util } = qx
  const { siteurl, username = '', urltoopen, siteconfig } = view.params

  const config = shallowRef<PublicConfig>()
  const state = reactive({
    siteurl,
    username,
    password: '',
    /** Whether the site check has succeeded. */
    isChecked: !login.isFixedUrlSet(),
    /** Whether the site uses SSO. */
    usesBrowser: false,
  })
  let siteId: string | undefined
  let isAnnounced = false
  let isDestroyed = false

  function apply(known: PublicConfig | undefined) {
    config.value = known
    if (!known || isAnnounced || isDestroyed) return
    isAnnounced = true
    events.trigger(qxCoreLoginSiteCheckedEvent, { config: known })
  }

  /** Checks the site's login type, and opens the browser for SSO. */
  async function checkSite(): Promise<void> {
    const protocol = state.siteurl.startsWith('http://') ? 'http://' : undefined
    const found = await sites.checkSite(state.siteurl, protocol)
    state.isChecked = true
    state.siteurl = found.siteurl
    state.usesBrowser = login.isSSOLoginNeeded(found.code)
    apply(found.config)
    if (found.warning) util.showErrorModal(found.warning, true, warningTime)
    if (!state.usesBrowser || isDestroyed || qx.$qxApp.isSSOAuthenticationOngoing()) return
    const { code, service } = found
    void login.confirmAndOpenBrowserForSSOLogin(
      found.siteurl,
      code,
      service,
      found.config?.launchurl,
    )
  }

  async function signIn(): Promise<void> {
    const { siteurl, username, password } = state
    const loading = util.showModalLoading()
    try {
      const answer = await sites.getUserToken(siteurl, username, password)
      const { token, privatetoken } = answer
      siteId = await sites.newSite(answer.siteurl, token, privatetoken, view.isOnTop)
      state.password = ''
      if (!sites.isCurrentSite(siteId)) return
      await openLink()
      // Without a screen for the link, as when its page is missing, the site's initial page opens.
      if (view.isOnTop()) await login.goToSiteInitialPage()
    } catch (error) {
      if (needsOtherPassword(error)) state.password = ''
      if (view.isOnTop()) login.treatUserTokenError(siteurl, error)
    } finally {
      loading.dismiss()
    }
  }

  async function openLink(): Promise<void> {
    const { $qxContentLinksDelegate: links, $qxContentLinksHelper: helper } = qx
    try {
      // The username as the site spells it: people also type capitals, or their e-mail address.
      const username = qx.$qxSite.getInfo()?.username
      const actions = await links.getActionsFor(urltoopen, undefined, username)
      const action = helper.getFirstValidAction(actions)
      await action?.action(action.sites[0])
    } catch (error) {
      ignore('open the link after the login')(error)
    }
  }

  view.onDestroyed(() => {
    isDestroyed = true
    events.trigger(qxCoreLoginSiteUncheckedEvent, { siteid: siteId, config: config.value })
  })
  apply(siteconfig)

  return {
    state,
    config,
    canSignUp: computed(() => allowsSignup(login, config.value)),
    checkSite,
    signIn,
  }
}
