import { computed } from 'vue'
import { useView } from '@/kernel/navigation/view'
import { useServices } from '@/kernel/vue'
import { qxCoreDontShowError } from '@/core/constants'
import { useOnline } from '@/core/ui/events'
import { useScreenData } from '@/core/ui/page/screen-data'
import { settleAll } from '@/core/util/promises'
import { qxUserEventProfileRefreshed } from '../constants'

/** The user that a profile or details screen was opened for. */
export function useUser(invalidateMore: () => Promise<unknown>[] = () => []) {
  const { $qxEvents: events, $qxLang: language, $qxUser: users } = useServices()
  const { params } = useView()
  const userid = Number(params.userid) || 0
  const courseid = Number(params.courseid) || 0

  const screen = useScreenData(
    // Shows no error without a text, since the screen itself says that the profile is not available.
    () =>
      users
        .getProfile(userid, courseid)
        .catch((reason) => Promise.reject(reason || qxCoreDontShowError)),
    {
      invalidate: () => settleAll([users.invalidateUserCache(userid), ...invalidateMore()]),
    },
  )
  const { data: user, isLoaded } = screen

  async function refreshUser() {
    await screen.refresh.value?.()
    events.trigger(qxUserEventProfileRefreshed, { courseid, userid, user: user.value })
  }

  const refresh = computed(() => (isLoaded.value ? refreshUser : undefined))
  const title = computed(
    () => user.value?.fullname ?? (isLoaded.value ? language.instant('qx.core.userdetails') : ''),
  )
  const isOnline = useOnline()
  /** The language key of what stands in place of missing details: offline, the device may not know them. */
  const missing = computed(() =>
    isOnline.value ? 'qx.user.detailsnotavailable' : 'qx.core.networkerrormsg',
  )
  return { userid, courseid, user, title, isLoaded, refresh, refreshUser, missing }
}
