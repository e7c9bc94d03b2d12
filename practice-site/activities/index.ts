/*
 * Gathers the activities into one list, looks them up by type, and fills a bare site state with
 * their sample content.
 */
import type { BareState, SiteState } from '../state.ts'
import type { Activity } from './activity.ts'
import { assign } from './assign/index.ts'
import { book } from './book/index.ts'
import { chat } from './chat/index.ts'
import { choice } from './choice/index.ts'
import { data } from './data/index.ts'
import { folder } from './folder/index.ts'
import { feedback } from './feedback/index.ts'
import { forum } from './forum/index.ts'
import { glossary } from './glossary/index.ts'
import { imscp } from './imscp/index.ts'
import { label } from './label/index.ts'
import { lti } from './lti/index.ts'
import { lesson } from './lesson/index.ts'
import { page } from './page/index.ts'
import { quiz } from './quiz/index.ts'
import { resource } from './resource/index.ts'
import { scorm } from './scorm/index.ts'
import { survey } from './survey/index.ts'
import { url } from './url/index.ts'
import { wiki } from './wiki/index.ts'

/** The activities that the site has, a line for each. */
// prettier-ignore
export const activities: Activity[] = [
  assign,
  book,
  chat,
  choice,
  data,
  folder,
  feedback,
  forum,
  glossary,
  imscp,
  label,
  lti,
  lesson,
  page,
  quiz,
  resource,
  scorm,
  survey,
  url,
  wiki,
]

/**
 * Gives undefined for a type that isn't in the list, so callers have to handle that case.
 */
export function activityOf(moduleType: string): Activity | undefined {
  return activities.find(({ type }) => type === moduleType)
}

/** Adds every activity's sample content. Within a section the modules stand in the order of their ids. */
export function withActivities(bare: BareState, siteUrl: string): SiteState {
  // The same object is filled in place, so the caller's `bare` changes too. The cast runs ahead of
  // the facts until the seeds are done.
  const state = bare as SiteState
  for (const activity of activities) activity.seed?.(state, siteUrl)
  // Needed because the seeds run in the order of the list: imscp adds module 137 before label adds
  // 102 and 116.
  state.modules.sort((a, b) => a.id - b.id)
  return state
}
