/*
 * Wraps the site's functions for choices: reads a course's choices and the options and results of
 * one, sends or removes answers, and invalidates cached replies. A single choice is looked up by
 * course plus module id or choice id, and the id in that record then leads to its options and
 * results. Reading and invalidating share the same cache keys, so a change to one side must reach
 * the other. The two writing methods go to the site directly and check its reply before they
 * resolve.
 */
import { ActivityService, type Reading } from '@/core/components/course/activity/service'
import { confirmWrite, failWrite } from '@/core/util/failures'
import { isEmpty } from '@/core/util/records'
import { siteTime } from '@/core/sites/time'
import { listIds } from '@/core/util/records'
import { phaseOf } from './rules'
import type { ChoiceOption, ChoiceRecord, ChoiceResult } from './wire'

export const qxaModChoiceComponent = 'qxaModChoice'

/**
 * Reads and invalidation both take their keys from here; if they differed, old replies would stay
 * in the cache. Choice 7 uses `qxaModChoice:options:7` and `qxaModChoice:results:7`.
 */
const cacheKeys = {
  options: (choiceId: number) => `qxaModChoice:options:${choiceId}`,
  results: (choiceId: number) => `qxaModChoice:results:${choiceId}`,
}

/** Talks to the site about choices. Screens save through `$qxaModChoiceSync`, which can wait. */
export class Choice extends ActivityService<ChoiceRecord> {
  readonly component = qxaModChoiceComponent
  protected override readonly needs = [
    'mod_choice_get_choice_options',
    'mod_choice_get_choice_results',
    'mod_choice_get_choices_by_courses',
    'mod_choice_submit_choice_response',
  ]
  protected override readonly times = ['timeopen', 'timeclose']

  /**
   * The delete function is not listed in `needs`, so its presence has to be asked for separately.
   * `readChoice` offers deletion only if this returns true.
   */
  isDeleteResponsesEnabled(): boolean {
    return this.qx.$qxSite.wsAvailable('mod_choice_delete_choice_responses')
  }

  /**
   * `moduleId` is compared with `coursemodule`, not with the choice's own `id`, so the two numbers
   * can't be swapped.
   */
  getChoice(courseId: number, moduleId: number, how?: Reading): Promise<ChoiceRecord> {
    return this.find(courseId, 'coursemodule', moduleId, how)
  }

  getChoiceById(courseId: number, choiceId: number, how?: Reading): Promise<ChoiceRecord> {
    return this.find(courseId, 'id', choiceId, how)
  }

  getOptions(choiceid: number, how?: Reading): Promise<ChoiceOption[]> {
    const key = cacheKeys.options(choiceid)
    return this.readMember('mod_choice_get_choice_options', 'options', { choiceid }, key, how)
  }

  getResults(choiceid: number, how?: Reading): Promise<ChoiceResult[]> {
    const key = cacheKeys.results(choiceid)
    // The reply holds the results under `options` too, one entry per option.
    return this.readMember('mod_choice_get_choice_results', 'options', { choiceid }, key, how)
  }

  /** Sends the user's answer. `responses` are option ids. */
  async submitResponseOnline(choiceid: number, responses: number[], siteId?: string) {
    const data = { choiceid, responses }
    const answer = await this.write('mod_choice_submit_choice_response', data, siteId)
    // An empty reply counts as a failed write, even when the call itself did not throw.
    if (isEmpty(answer)) return failWrite(undefined)
  }

  /** An empty `responses` removes all answers of the user. */
  async deleteResponsesOnline(choiceid: number, responses: number[], siteId?: string) {
    const data = { choiceid, responses }
    const answer = await this.write('mod_choice_delete_choice_responses', data, siteId)
    await confirmWrite(answer, 'status')
  }

  async logView(choiceid: number): Promise<void> {
    await this.report('mod_choice_view_choice', { choiceid })
  }

  invalidateChoiceData(courseId: number, siteId?: string): Promise<void> {
    return this.invalidate([this.listKeyOf(courseId)], siteId)
  }

  /** Invalidates a choice's options and results. */
  invalidateResponses(choiceId: number, siteId?: string): Promise<void> {
    return this.invalidate([cacheKeys.options(choiceId), cacheKeys.results(choiceId)], siteId)
  }

  /** Invalidates the list of the course's choices and, given an id, the responses to that choice. */
  async invalidateChoice(courseId: number, choiceId?: number, siteId?: string): Promise<void> {
    await this.invalidateChoiceData(courseId, siteId)
    // Without an id only the course's list is invalidated, and cached options and results stay as
    // they are.
    if (choiceId) await this.invalidateResponses(choiceId, siteId)
  }

  protected async invalidateAnswers(moduleId: number, courseId: number, siteId: string) {
    // Options and results are cached by choice id, so the module id has to be turned into one
    // first. If this lookup fails, nothing is invalidated.
    const { id } = await this.getChoice(courseId, moduleId, { siteId })
    await this.invalidateChoice(courseId, id, siteId)
  }

  /** The course's choices. Asks the site again if one is not open, since a teacher may have reopened it. */
  protected async list(courseId: number, how?: Reading): Promise<ChoiceRecord[]> {
    // Taken once, before the list is read, so that the choices are all compared with the same
    // moment. At 1000, a choice with `timeclose` 1000 is closed and its id is listed; one with
    // `timeclose` 0 has no end and, once it has begun, is left out.
    const now = siteTime(this.qx, await this.site(how?.siteId))
    return this.readList('mod_choice_get_choices_by_courses', 'choices', courseId, how, {
      shutsOut: ({ choices }: { choices: ChoiceRecord[] }) =>
        listIds(choices.filter((choice) => phaseOf(choice, now) !== 'open')),
    })
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModChoice: Choice
  }
}
