import type { Services } from '@/kernel/services'
import { userConfirms } from '@/core/util-service/confirm'
import { promiseWorks } from '@/core/util/promises'
import { approveEntry, deleteEntry, type Target } from './sync/writes'

/* What an entry's buttons and the links to its actions do, with their questions and messages. */

const toastDuration = 3000

/** Finds the entry to act on. Called only once the user has agreed, since a link has to look up a course. */
type FindTarget = () => Target | Promise<Target>

export async function approve(qx: Services, findTarget: FindTarget, isApproved: boolean) {
  const work = async () => approveEntry(qx, await findTarget(), isApproved)
  if (!(await qx.$qxUtil.perform(work, 'qxa.mod_data.errorapproving'))) return
  const done = isApproved ? 'qxa.mod_data.recordapproved' : 'qxa.mod_data.recorddisapproved'
  await qx.$qxUtil.showToast(done, true, toastDuration)
}

/** Approves an entry by a link. Asks first, since a link can stand in anybody's text under any label. */
export async function confirmAndApprove(qx: Services, findTarget: FindTarget, isApproved: boolean) {
  const question = isApproved ? 'qxa.mod_data.confirmapprove' : 'qxa.mod_data.confirmdisapprove'
  if (await userConfirms(qx, question)) await approve(qx, findTarget, isApproved)
}

export async function confirmAndDelete(qx: Services, findTarget: FindTarget) {
  const question = qx.$qxLang.instant('qxa.mod_data.confirmdeleterecord')
  if (!(await promiseWorks(qx.$qxUtil.confirmDelete(question)))) return
  const work = async () => deleteEntry(qx, await findTarget())
  if (!(await qx.$qxUtil.perform(work, 'qxa.mod_data.errordeleting'))) return
  await qx.$qxUtil.showToast('qxa.mod_data.recorddeleted', true, toastDuration)
}
