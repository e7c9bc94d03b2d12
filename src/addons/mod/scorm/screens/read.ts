/*
 * Gathers what the index screen shows of a package. The attempt counts come first, since they
 * decide which attempt to continue, whose number is then used to load the SCOs; grades,
 * organizations and sync time load alongside. The SCOs' state and the attempts left then decide
 * what the learner may do.
 */
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { countAttemptsLeft, withoutDeleted } from '../attempts'
import { calculateScormGrade, formatGrade, getAttemptGrade } from '../grades'
import { whyUnsupported } from '../package'
import { getAttemptState } from '../toc'
import type { Attempts, Scorm } from '../types'

export type Overview = NonNullable<Awaited<ReturnType<typeof readOverview>>>

/** What the index screen shows; null when the site withholds the package's details. */
export async function readOverview(qx: Services, scorm: Scorm) {
  if (scorm.warningmessage) return null
  const { $qxaModScorm: scorms } = qx
  const attempts = await scorms.getAttemptCount(scorm.id)
  const attempt = await qx.$qxaModScormHelper.determineAttemptToContinue(scorm, attempts)
  const [scos, grades, organizations, syncTime] = await Promise.all([
    scorms.getScosWithData(scorm.id, '', attempt),
    // An attempt can be played even if the grades cannot be read.
    readGrades(qx, scorm, attempts).catch(ignore('read the grades')),
    scorms.getOrganizations(scorm.id),
    qx.$qxaModScormSync.getSyncTime(scorm.id),
  ])
  // The number of the last attempt also serves below to leave `attemptToContinue` undefined when
  // it would name that same attempt.
  const last = attempts.lastAttempt.number
  const attemptsLeft = countAttemptsLeft(withoutDeleted(scorm, attempts.online), last)
  const unsupported = whyUnsupported(scorm)
  const { incomplete, improvable } = getAttemptState(scos)
  // With the lock on and no attempts left, an incomplete attempt can still be entered. An
  // unsupported package can't, whatever is left.
  const mayEnter = !unsupported && (!scorm.lastattemptlock || attemptsLeft > 0 || incomplete)
  return {
    scorm,
    attempts,
    attemptToContinue: attempt.number === last ? undefined : attempt.number,
    unsupported,
    incomplete,
    mayEnter,
    hasUsedAll: attemptsLeft <= 0 && !(mayEnter && improvable),
    mayStartAnew: attempts.total > 0 && !scorm.forcenewattempt && !incomplete && attemptsLeft > 0,
    scos,
    organizations,
    syncTime,
    grades,
  }
}

async function readGrades(qx: Services, scorm: Scorm, { online, offline }: Attempts) {
  // A number in both lists is graded once. The comparison is numeric, as the default sort would
  // put 10 before 2.
  const numbers = [...new Set([...online, ...offline])].sort((a, b) => a - b)
  const graded = await Promise.all(
    numbers.map(async (number) => {
      // Offline wins: online [1, 2] and offline [2, 3] give three graded attempts, but only
      // attempt 1 counts towards `reported`.
      const attempt = { number, offline: offline.includes(number) }
      const grade = getAttemptGrade(
        scorm,
        await qx.$qxaModScorm.getScormUserData(scorm.id, attempt),
      )
      return { ...attempt, grade, text: formatGrade(qx, scorm, grade) }
    }),
  )
  const onSite = graded.filter((attempt) => !attempt.offline)
  const reported = calculateScormGrade(
    scorm,
    new Map(onSite.map(({ number, grade }) => [number, grade])),
  )
  return { graded, reported: formatGrade(qx, scorm, reported) }
}
