import type { PublicConfig } from '@/core/sites/types'

/** A login screen has the site's public config, which includes the URL of its style sheet. */
export const qxCoreLoginSiteCheckedEvent = 'qx_login_site_checked'
/** The login screen has closed; `siteid` is the account that was added, if any. */
export const qxCoreLoginSiteUncheckedEvent = 'qx_login_site_unchecked'
/** The user of an account, given by its id, can agree to the policy only on the site's own page. */
export const qxCoreLoginPolicyOnSiteEvent = 'qx_login_policy_on_site'

declare module '@/core/events' {
  interface EventMap {
    [qxCoreLoginSiteCheckedEvent]: { config: PublicConfig }
    [qxCoreLoginSiteUncheckedEvent]: { siteid?: string; config?: PublicConfig }
    [qxCoreLoginPolicyOnSiteEvent]: string
  }
}
