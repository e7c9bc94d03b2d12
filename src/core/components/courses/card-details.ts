import { watch } from 'vue'
import { Latest } from '@/kernel/latest'
import { ignore } from '@/kernel/log'
import { useView } from '@/kernel/navigation/view'
import { useServices } from '@/kernel/vue'
import { useEvent } from '@/core/ui/events'
import { qxCoursesEventCourseOptionsInvalidated } from './constants'
import type { CourseWithOptions } from './records'

type Courses = () => CourseWithOptions[] | undefined

/**
 * Reads the options of all listed courses with one request, and updates their progress when the user comes
 * back to the list. `shown` are the courses that have a card at present.
 */
export function useCardDetails(listed: Courses, shown: Courses = listed) {
  const {
    $qxCourses: service,
    $qxCoursesDelegate: delegate,
    $qxSitesManager: sites,
  } = useServices()
  const latest = new Latest()

  async function readOptions() {
    const courses = listed()
    if (!courses?.length) return
    const isCurrent = latest.begin()
    const reading = service.getCoursesOptions(courses.map(({ id }) => id))
    const { navOptions, admOptions } = await sites.forCurrentUser(reading)
    if (!isCurrent()) return
    for (const course of courses) {
      course.navOptions = navOptions[course.id] ?? {}
      course.admOptions = admOptions[course.id] ?? {}
    }
    findOptions()
  }

  /**
   * Asks for the options of all cards at once, so that they share requests. Each card would ask on its own.
   */
  function findOptions() {
    for (const { id, navOptions, admOptions } of shown() ?? []) {
      if (navOptions) delegate.getNavHandlersFor(id, false, navOptions, admOptions)
    }
  }

  /** Updates the courses' progress, with a request only if a completion has invalidated the cached answer. */
  async function readProgress() {
    const current = new Map((await service.getUserCourses()).map((course) => [course.id, course]))
    for (const course of listed() ?? []) {
      course.progress = (current.get(course.id) ?? course).progress
    }
  }

  const updateOptions = () => readOptions().catch(ignore('read the course options'))
  watch(listed, updateOptions, { immediate: true })
  watch(shown, findOptions)
  useEvent(qxCoursesEventCourseOptionsInvalidated, updateOptions)
  useView().onEntered(({ back }) => {
    if (back) readProgress().catch(ignore('update the progress'))
  })
}
