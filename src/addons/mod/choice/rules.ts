import { isSameJson } from '@/core/util/records'
import type { WaitingResponse } from './offline'
import {
  qxaModChoiceResultsAfterAnswer,
  qxaModChoiceResultsAfterClose,
  qxaModChoiceResultsAlways,
  type ChoiceOption,
  type ChoiceRecord,
} from './wire'

export type Phase = 'upcoming' | 'open' | 'closed'

/** Whether a choice is upcoming, open or closed. `now` is in seconds. */
export function phaseOf(choice: Pick<ChoiceRecord, 'timeopen' | 'timeclose'>, now: number): Phase {
  if (choice.timeopen > now) return 'upcoming'
  return choice.timeclose && choice.timeclose <= now ? 'closed' : 'open'
}

/** Whether students may see the results. `hasAnswered` counts only an answer that the site has. */
export function canStudentSeeResults(showresults: number, phase: Phase, hasAnswered: boolean) {
  if (showresults === qxaModChoiceResultsAfterAnswer) return hasAnswered
  if (showresults === qxaModChoiceResultsAfterClose) return phase === 'closed'
  return showresults === qxaModChoiceResultsAlways
}

/** The options as they will be once the site has the waiting response. */
export function applyResponse(
  options: ChoiceOption[],
  { responses, deleting }: Pick<WaitingResponse, 'responses' | 'deleting'>,
): ChoiceOption[] {
  const isChecked = ({ id, checked }: ChoiceOption) =>
    deleting ? checked && responses.length > 0 && !responses.includes(id) : responses.includes(id)
  return options
    .map((option) => {
      const checked = isChecked(option)
      const countanswers = option.countanswers + Number(checked) - Number(option.checked)
      return { ...option, checked, countanswers }
    })
    .sort((a, b) => a.id - b.id)
}

/**
 * What is left to do for a response that waits. The site may have it already, or a newer one from another
 * device. `sent` has the responses that this device has sent.
 */
export function compareWithSite(
  response: Pick<WaitingResponse, 'responses' | 'deleting' | 'basedOn'>,
  options: ChoiceOption[],
  sent: number[][],
): 'send' | 'done' | 'conflict' {
  if (showsResponse(options, response)) return 'done'
  const { responses, basedOn } = response
  const chosen = options.filter(({ checked }) => checked).map(({ id }) => id)
  // If the teacher has deleted an option, the site has also lost the user's answer to it.
  const isOffered = (wanted: number) => options.some(({ id }) => id === wanted)
  const isChosen = (ids: number[]) =>
    isSameJson(ids.filter(isOffered).toSorted(), chosen.toSorted())
  return !basedOn || [basedOn, responses, ...sent].some(isChosen) ? 'send' : 'conflict'
}

/** Whether the site's options are already as the response would leave them. */
function showsResponse(
  options: ChoiceOption[],
  { responses, deleting }: Pick<WaitingResponse, 'responses' | 'deleting'>,
): boolean {
  const chosen = options.filter(({ checked }) => checked)
  const isListed = ({ id }: ChoiceOption) => responses.includes(id)
  if (deleting) return responses.length ? !chosen.some(isListed) : !chosen.length
  return chosen.length === responses.length && chosen.every(isListed)
}

/** What the user chose in a closed choice. Some sites then list only that option, unchecked. */
export function finalSelection(options: ChoiceOption[]): ChoiceOption[] {
  return options.length === 1 ? options : options.filter(({ checked }) => checked)
}
