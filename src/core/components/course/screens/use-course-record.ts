/*
 * Finds the course behind the course screen and turns its options into action entries.
 * `loadCourse` settles the course first, because the title and the options are read from it;
 * `courseActions` follows whenever the options change.
 */
import { chevronForward } from 'ionicons/icons'
import { computed, shallowRef } from 'vue'
import { ignore } from '@/kernel/log'
import { useServices } from '@/kernel/vue'
import { copy } from '@/core/util/records'
import type { OptionList } from '../../courses/delegate'
import type { CourseWithOptions } from '../../courses/records'

/** The title and the options of the course screen. Its sections show without either. */
export function useCourseRecord(courseId: number, given?: CourseWithOptions) {
  const { $qxCourses: courses, $qxCoursesDelegate: delegate, $qxLang: language } = useServices()
  const course = shallowRef(given && copy(given))
  const fullname = shallowRef(given?.fullname ?? '')
  const options = shallowRef<OptionList>([])
  let isRefresh = false

  async function loadCourse(): Promise<void> {
    // Read before the flag is set: the first call asks for the options without a refresh, later
    // calls with one, even if the first failed.
    const refresh = isRefresh
    isRefresh = true
    // A course that was given or found earlier is kept. If both lookups fail it stays empty, so
    // the next call looks again.
    course.value ??= await courses
      .getUserCourse(courseId)
      .catch(ignore('find the course among those of the user', () => courses.getCourse(courseId)))
      .then(copy, ignore('find the course'))
    fullname.value = course.value?.fullname ?? language.instant('qx.core.course')
    if (course.value) options.value = await delegate.getNavHandlersForCourse(course.value, refresh)
  }

  // Earlier options get the higher priority: three of them get 3, 2 and 1.
  const courseActions = computed(() =>
    delegate.describe(options.value).map(({ title, icon, action }, index, all) => ({
      text: language.instant(title),
      icon: icon || chevronForward,
      priority: all.length - index,
      action: () => course.value && action?.(new MouseEvent('click'), course.value),
    })),
  )

  return { fullname, courseActions, loadCourse }
}
