/*
 * Gives a screen a function that leads to another screen of the same feedback. The analysis is a
 * tab of the index screen, so the screens behind the current one are searched before a new index
 * is opened.
 */
import type { Target } from '@/kernel/navigation/states'
import { useView } from '@/kernel/navigation/view'
import { useServices } from '@/kernel/vue'
import type { ActivityParams } from '@/core/components/course/activity/use-activity'
import { DISPLAY_ANALYSIS, states } from './constants'

type Feature = typeof DISPLAY_ANALYSIS | 'respondents' | 'nonrespondents'

/** Opens another screen of the same feedback. An index screen that is open already is reused. */
export function useOpenFeature() {
  const { $qxNavigation: navigation } = useServices()
  const view = useView<ActivityParams>()
  const { module, courseid } = view.params

  // Some screens carry `feedbackid`, others only the module, so either will do. A screen with
  // neither does not count as this feedback's.
  function isOwnScreen({ state, params = {} }: Target): boolean {
    const shown = params as Partial<ActivityParams> & { feedbackid?: number }
    const feedbackId = shown.feedbackid ?? shown.module?.instance
    return state.startsWith(states.index) && !!feedbackId && feedbackId === module.instance
  }

  return function openFeature(feature: Feature, group = 0): Promise<boolean> {
    const params = { module, moduleid: module.id, courseid, feedbackid: module.instance, group }
    if (feature !== DISPLAY_ANALYSIS) return navigation.go(states[feature], params)
    const behind = view.behind()
    // No index behind gives -1 + 1 = 0 steps, which is falsy; an index at position 1 takes 2
    // steps.
    const steps = behind.findIndex(({ state }) => state === states.index) + 1
    if (steps && behind.slice(0, steps).every(isOwnScreen)) return navigation.back(steps)
    return navigation.go(states.index, { ...params, tab: feature })
  }
}
