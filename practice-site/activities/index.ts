import type { BareState, SiteState } from '../state.ts'
import type { Activity } from './activity.ts'
import { choice } from './choice/index.ts'
import { page } from './page/index.ts'

/** The activities that the site has, a line for each. */
// prettier-ignore
export const activities: Activity[] = [
  choice,
  page,
]

export function activityOf(moduleType: string): Activity | undefined {
  return activities.find(({ type }) => type === moduleType)
}

/** Adds every activity's sample content. Within a section the modules stand in the order of their ids. */
export function withActivities(bare: BareState, siteUrl: string): SiteState {
  const state = bare as SiteState
  for (const activity of activities) activity.seed?.(state, siteUrl)
  state.modules.sort((a, b) => a.id - b.id)
  return state
}
