import type { PublicConfig } from '@/core/sites/types'

/** A sign-in screen knows what its site tells everybody, such as the address of its style sheet. */
export const qxCoreLoginSiteCheckedEvent = 'qx_login_site_checked'
/** That screen is gone; `siteid` names the account that was added, if one was. */
export const qxCoreLoginSiteUncheckedEvent = 'qx_login_site_unchecked'

declare module '@/core/events' {
  interface EventMap {
    [qxCoreLoginSiteCheckedEvent]: { config: PublicConfig }
    [qxCoreLoginSiteUncheckedEvent]: { siteid?: string; config?: PublicConfig }
  }
}
