import { ref } from 'vue'
import { useServices } from '@/kernel/vue'
import { promiseWorks } from '@/core/util/promises'
import { isInvalidKey } from '../records'

/** Enrols the user after a confirmation, and asks for the key where the course needs one. */
export function useSelfEnrolment(courseId: number, onEnrolled: () => unknown) {
  const { $qxCourses: courses, $qxLang: language, $qxUtil: util } = useServices()
  /** The instance whose key is being asked for. */
  const keyInstanceId = ref<number>()

  async function confirmAndEnrol(instanceId: number) {
    const question = language.instant('qx.courses.confirmselfenrol')
    if (await promiseWorks(util.showConfirm(question))) await enrol('', instanceId)
  }

  async function enrol(key: string, instanceId = keyInstanceId.value) {
    const loading = util.showModalLoading()
    try {
      await courses.selfEnrol(courseId, key, instanceId)
      keyInstanceId.value = undefined
      onEnrolled()
    } catch (failure) {
      if (!isInvalidKey(failure)) util.showErrorModalDefault(failure, 'qx.courses.errorselfenrol')
      else if (keyInstanceId.value) util.showErrorModal(failure.message)
      else keyInstanceId.value = instanceId
    } finally {
      loading.dismiss()
    }
  }

  return { keyInstanceId, confirmAndEnrol, enrolWithKey: (key: string) => enrol(key) }
}
