/*
 * Connects the quiz access rules to the classes that handle them. A table maps service names to
 * classes, and the registration loop derives each rule's name on the site from its key, so the
 * spelling of a key decides which rule its class answers for. Rules that need user input also get
 * a form here.
 */
import type { Services } from '@/kernel/services'
import type { AccessRuleHandler } from './delegate'
import { offlineAttemptsForm, OfflineAttemptsRule } from './offline-attempts'
import { passwordForm, PasswordRule } from './password'
import { OpenCloseDateRule, timeLimitForm, TimeLimitRule } from './time'

/** A rule that only the site enforces. Without a handler, its quizzes would count as unsupported. */
class SiteRule implements AccessRuleHandler {
  isPreflightCheckRequired() {
    return false
  }
}

export const accessRuleServices = {
  $qxaQuizAccessDelayBetweenAttemptsHandler: SiteRule,
  $qxaQuizAccessIpAddressHandler: SiteRule,
  $qxaQuizAccessNumAttemptsHandler: SiteRule,
  $qxaQuizAccessOfflineAttemptsHandler: OfflineAttemptsRule,
  $qxaQuizAccessOpenCloseDateHandler: OpenCloseDateRule,
  $qxaQuizAccessPasswordHandler: PasswordRule,
  $qxaQuizAccessSafeBrowserHandler: SiteRule,
  $qxaQuizAccessSecureWindowHandler: SiteRule,
  $qxaQuizAccessTimeLimitHandler: TimeLimitRule,
}

/** `$qxaQuizAccessTimeLimitHandler` is add-on "qxaQuizAccessTimeLimit", rule "quizaccess_timelimit". */
export function registerAccessRules({ $qxaModQuizAccessRulesDelegate: registry }: Services) {
  for (const service of Object.keys(accessRuleServices)) {
    const addon = service.replace(/^\$|Handler$/g, '')
    // Lower-casing comes last, because the prefix to replace contains capitals:
    // "qxaQuizAccessIpAddress" becomes "quizaccess_IpAddress", then "quizaccess_ipaddress".
    const rule = addon.replace('qxaQuizAccess', 'quizaccess_').toLowerCase()
    registry.registerHandler(addon, rule, service)
  }
  // Each name is the constant that the rule's `getPreflightDirectiveName` returns, so the two
  // cannot drift apart.
  registry.registerForm(offlineAttemptsForm, () => import('./OfflineAttemptsForm.vue'))
  registry.registerForm(passwordForm, () => import('./PasswordForm.vue'))
  registry.registerForm(timeLimitForm, () => import('./TimeLimitForm.vue'))
}
