/*
 * Hands out tokens for a name and a password, and tells an application what the site offers. A
 * token request passes the web services switch, the open check, the password, a pending password
 * change and the service check in this order, and the first failure decides the refusal. The
 * service check is shared with `launch`, so both ways of signing in follow one rule.
 */
import {
  checkIsOpen,
  checkPassword,
  coreService,
  pluginService,
  privateTokenOf,
  tokenOf,
} from '../accounts.ts'
import { json } from '../http/answer.ts'
import { Refusal } from '../refusal.ts'
import { field } from '../http/request.ts'
import type { Handler } from '../http/route.ts'
import type { PracticeSite } from '../site.ts'

/** `/login/token.php`: a token for a name and a password. */
export const token: Handler = (site, request) => {
  const { hasWebServices } = site.state.settings
  if (!hasWebServices) {
    throw new Refusal('enablewsdescription', 'Web services must be enabled in Advanced features.')
  }
  checkIsOpen(site)
  const user = checkPassword(site, field(request, 'username'), field(request, 'password'))
  if (user.mustChangePassword) {
    throw new Refusal('forcepasswordchangenotice', 'You must change your password to proceed.')
  }
  const service = checkService(site, field(request, 'service'))
  const login = { user, service }
  return json({ token: tokenOf(site, login), privatetoken: privateTokenOf(site, login) })
}

/** Returns the service's name, or refuses when the site does not offer it. */
export function checkService({ state }: PracticeSite, service: string): string {
  const { hasMobileServices, mobilePlugin } = state.settings
  // The core service depends on the mobile switch, the plug-in's on a configured plug-in. Any
  // other name is refused.
  const isOffered =
    service === coreService ? hasMobileServices : service === pluginService && !!mobilePlugin
  if (!isOffered) {
    throw new Refusal(
      'servicenotavailable',
      'Web service is not available. Ask your administrator.',
    )
  }
  return service
}

/** `/local/mobile/check.php`: tells whether the additional mobile plug-in is there. */
export const checkPlugin: Handler = ({ state }) => {
  const { maintenance, hasWebServices, mobilePlugin, hasMobileServices } = state.settings
  // The first match wins: a site in maintenance that also has web services off reports 1, not 2.
  const failure = (code: number, error: string) => json({ error, code })
  if (maintenance) return failure(1, 'The site is in maintenance mode')
  if (!hasWebServices) return failure(2, 'Web services are not enabled')
  if (!mobilePlugin) return failure(3, 'The additional mobile plug-in is not configured')
  if (!hasMobileServices) return failure(4, 'Mobile services are not enabled')
  // A plug-in's code can equal a failure's, as the academy's 2 does, so `error` is what tells them
  // apart.
  return json({ code: mobilePlugin.code, coresupported: true })
}
