/*
 * Picks the name to call a function by, from a table that maps deprecated names to their
 * replacements. An offered replacement wins over a deprecated name; for any other name that isn't
 * offered, the table is searched backwards for an older one.
 */
import type { Logger } from '@/kernel/log'
import { deprecatedFunctions } from '../wire'

/** The name under which this site's release knows a function, as far as that is known. */
export function findCompatibleFunction(
  method: string,
  isOffered: (name: string) => boolean,
  log: Pick<Logger, 'warn'>,
): string {
  const replacement = deprecatedFunctions[method]
  if (replacement) {
    if (isOffered(replacement)) {
      log.warn(`You are using deprecated Web Services: ${method}, ${replacement}`)
      return replacement
    }
    log.warn(
      'You are using deprecated Web Services. Your remote site seems to be outdated, ' +
        'consider upgrade it to the latest Kelvra version.',
    )
    return method
  }
  if (isOffered(method)) return method
  const older = Object.keys(deprecatedFunctions).find(
    (name) => deprecatedFunctions[name] === method && isOffered(name),
  )
  // The name returned here was just found not to be offered, so a result doesn't prove that the
  // site has the function.
  if (!older) return method
  log.warn(
    `Your remote site doesn't support the function ${method}, it seems to be outdated, ` +
      'consider upgrade it to the latest Kelvra version.',
  )
  return older
}
