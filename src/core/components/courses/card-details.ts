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
 * Keeps the records behind a list of course cards up to date, with one read for all of them: their
 * options, which come after the courses, and their progress when the user comes back to the list.
 * `shown` are those that have a card at present.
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

  /** Before the cards ask for theirs one by one, since all together share what they read. */
  function findOptions() {
    for (const { id, navOptions, admOptions } of shown() ?? []) {
      if (navOptions) delegate.getNavHandlersFor(id, false, navOptions, admOptions)
    }
  }

  /** The cache answers unless a completion has invalidated it meanwhile. */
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
