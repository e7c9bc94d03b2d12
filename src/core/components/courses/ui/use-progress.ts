import { ref, watchEffect } from 'vue'
import { ignore } from '@/kernel/log'
import { useView } from '@/kernel/navigation/view'
import { useServices } from '@/kernel/vue'
import { progressOf } from '../records'
import type { Course } from '../wire'

/**
 * A listed course's progress, read again when the user comes back to the list. The cache answers
 * unless a completion has invalidated it meanwhile.
 */
export function useProgress(course: () => Course) {
  const { $qxCourses: courses } = useServices()
  const progress = ref<number | false>(false)
  watchEffect(() => (progress.value = progressOf(course())))

  async function update() {
    const current = await courses.getUserCourse(course().id).catch(ignore('update the progress'))
    if (current) progress.value = progressOf(current)
  }

  // A filter can create a card anew from a record that is older than the completion.
  void update()
  useView().onEntered(({ back }) => back && update())
  return progress
}
