import { useServices } from '@/kernel/vue'
import { useEvent } from '@/core/ui/events'
import { qxCoursesEventMyCoursesUpdated } from './constants'

/** Calls back when the user has joined a course of the current site, while the component lives. */
export function useMyCoursesUpdated(listener: () => unknown) {
  const { $qxSite: site } = useServices()
  useEvent(qxCoursesEventMyCoursesUpdated, (siteId) => {
    if (siteId === site.getId()) listener()
  })
}
