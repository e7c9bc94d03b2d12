import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { StoreSchema } from '@/core/database'
import type { Site } from '@/core/sites/site'
import type { PreSets } from '@/core/sites/types'
import type { ModuleUpdates, UpdatesAnswer } from '../wire'

const method = 'core_course_check_updates'

export const qxCoreCheckUpdatesTimesStore = 'check_updates_times'

export const checkTimesStore: StoreSchema = {
  name: qxCoreCheckUpdatesTimesStore,
  keyPath: 'courseid',
  holdsNoWork: true,
}

/** When the site last answered a course's check, in its own time and in seconds. */
interface CheckTime {
  courseid: number
  time: number
}

/**
 * By module id. False: the check cannot tell, so revision and time must be compared. Absent: no update
 * is known.
 */
export type CourseUpdates = Record<number, ModuleUpdates | false | undefined>

/** A module to ask about, with the time of its download in seconds. */
export interface ToCheck {
  contextlevel: 'module'
  id: number
  since: number
}

const cacheKeyOf = (courseId: number) => `qxCourse:courseUpdates:${courseId}`

export function offersUpdateCheck(site: Pick<Site, 'wsAvailable'>): boolean {
  return site.wsAvailable(method)
}

export function invalidateUpdateCheck(site: Site, courseId: number): Promise<void> {
  return site.invalidateWsCacheForKey(cacheKeyOf(courseId))
}

/** Asks the site which modules have changed. When it does not answer, its last answer serves. */
export async function checkUpdates(
  qx: Services,
  site: Site,
  courseid: number,
  tocheck: ToCheck[],
): Promise<CourseUpdates> {
  const db = site.getDb()
  const read = async (more?: PreSets) => {
    const preSets = {
      cacheKey: cacheKeyOf(courseid),
      emergencyCache: false,
      uniqueCacheKey: true,
    }
    return readAnswer(await site.read(method, { courseid, tocheck }, { ...preSets, ...more }))
  }
  const ask = async () => {
    const updates = await read()
    const checked: CheckTime = { courseid, time: qx.$qxWS.getSiteTime(site.getURL()) }
    db.insert(qxCoreCheckUpdatesTimesStore, checked).catch(ignore('store the time of the check'))
    return updates
  }
  const current = await site.unlessSilent(ask().catch(ignore('check for updates')))
  if (current?.data) return current.data
  const last = await db
    .get<CheckTime>(qxCoreCheckUpdatesTimesStore, courseid)
    .catch(ignore('find an earlier check'))
  if (!last) return {}
  const updates = await read({ getCacheUsingCacheKey: true, omitExpires: true })
  // The old answer says nothing about what was downloaded after it.
  for (const { id, since } of tocheck) if (updates[id] && since > last.time) delete updates[id]
  return updates
}

function readAnswer({ instances, warnings = [] }: UpdatesAnswer): CourseUpdates {
  const updates: CourseUpdates = Object.fromEntries(instances.map((entry) => [entry.id, entry]))
  for (const { warningcode, itemid } of warnings) {
    if (warningcode === 'missingcallback' && itemid) updates[itemid] = false
  }
  return updates
}
