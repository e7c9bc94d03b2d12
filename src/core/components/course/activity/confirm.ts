import type { Services } from '@/kernel/services'
import { promiseWorks } from '@/core/util/promises'

/** Asks the question with this language key, and resolves to whether the user agreed. */
export function userConfirms(qx: Services, key: string): Promise<boolean> {
  return promiseWorks(qx.$qxUtil.showConfirm(qx.$qxLang.instant(key)))
}
