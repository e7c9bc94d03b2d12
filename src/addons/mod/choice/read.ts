/*
 * Gathers the state of a choice's screen from the site's options and results and from the answer
 * waiting on the device, then derives what the user may see and do.
 */
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { siteTime } from '@/core/sites/time'
import { applyResponse, canStudentSeeResults, phaseOf } from './rules'
import type { ChoiceRecord } from './wire'

/** What a choice's screen shows. The options include a waiting response; the results never do. */
export async function readChoice(qx: Services, choice: ChoiceRecord, userid: number) {
  const { $qxaModChoice: choices, $qxaModChoiceOffline: offline } = qx
  const phase = phaseOf(choice, siteTime(qx))
  const [siteOptions, results, waiting] = await Promise.all([
    choices.getOptions(choice.id),
    phase === 'upcoming'
      ? undefined
      : choices.getResults(choice.id).catch(ignore('read the results')),
    offline.responses.find({ choiceid: choice.id, userid }),
  ])
  // Must come from the site's options, before the waiting response is applied, because sync later
  // compares it with the site. If the site has 3 checked and 5 waits, `basedOn` is [3] while the
  // screen shows 5.
  const basedOn = siteOptions.filter(({ checked }) => checked).map(({ id }) => id)
  const options = waiting ? applyResponse(siteOptions, waiting) : siteOptions
  // A waiting answer counts, so without `allowupdate` the form locks once an answer is saved, sent
  // or not.
  const hasAnswered = options.some(({ checked }) => checked)
  // Counts arrive only for those who may see them, such as teachers.
  const canSeeResults =
    results?.some(({ numberofuser }) => numberofuser > 0) ||
    canStudentSeeResults(choice.showresults, phase, basedOn.length > 0)
  const canUpdate = phase === 'open' && choice.allowupdate
  return {
    choice,
    phase,
    basedOn,
    options,
    waiting,
    results: canSeeResults ? results : undefined,
    canEdit: canUpdate || (phase === 'open' && !hasAnswered),
    canDelete: canUpdate && hasAnswered && choices.isDeleteResponsesEnabled(),
  }
}
