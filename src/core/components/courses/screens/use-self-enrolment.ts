import { ref } from 'vue'
import { useServices } from '@/kernel/vue'
import { userConfirms } from '@/core/util-service/confirm'
import { isInvalidKey } from '../records'

/** Enrols the user after a confirmation, and asks for the key where the course needs one. */
export function useSelfEnrolment(courseId: number, onEnrolled: () => unknown) {
  const qx = useServices()
  const { $qxCourses: courses, $qxUtil: util } = qx
  /** The instance whose key is being asked for. */
  const keyInstanceId = ref<number>()

  async function confirmAndEnrol(instanceId: number) {
    if (await userConfirms(qx, 'qx.courses.confirmselfenrol')) await enrol('', instanceId)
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
