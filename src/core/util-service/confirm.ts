import type { Services } from '@/kernel/services'
import type { TextParams } from '@/core/language'
import { promiseWorks } from '@/core/util/promises'

/** Asks the question with this language key, and resolves to whether the user agreed. */
export function userConfirms(qx: Services, key: string, params?: TextParams): Promise<boolean> {
  return promiseWorks(qx.$qxUtil.showConfirm(qx.$qxLang.instant(key, params)))
}
