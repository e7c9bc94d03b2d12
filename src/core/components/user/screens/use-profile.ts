/*
 * Holds the state and actions of the profile screen on top of what `useUser` loads. A change of
 * the user or of the handler registry asks the features for their entries again, and the end of
 * the first load logs the view, after which `userLoaded` is set. Changing the picture uploads a
 * file, assigns it, announces it and refreshes the user.
 */
import { ref, shallowRef, watch } from 'vue'
import { Latest } from '@/kernel/latest'
import { ignore } from '@/kernel/log'
import { useServices } from '@/kernel/vue'
import { qxCoreEventSiteBack } from '@/core/events'
import { useEvent } from '@/core/ui/events'
import { qxUserEventProfileRefreshed, qxUserProfilePictureUpdated } from '../constants'
import type { ProfileOffer } from '../delegate'
import { useUser } from './use-user'

/** What the profile screen shows and does. */
export function useProfile() {
  const qx = useServices()
  const { $qxLang: language, $qxSite: site, $qxUser: users, $qxUtil: util } = qx
  // The course options help decide which entries apply, so a refresh has to invalidate them along
  // with the user.
  const { userid, courseid, user, title, isLoaded, refresh, refreshUser, missing } = useUser(() => [
    qx.$qxCourses.invalidateUserNavigationOptions(),
    qx.$qxCourses.invalidateUserAdministrationOptions(),
  ])
  /** The entries that features add to this profile; undefined until the features have answered. */
  const offers = shallowRef<ProfileOffer[]>()
  const userLoaded = ref(false)
  const isDeleted = ref(false)
  const latestOffers = new Latest()

  // Worked out once, when the screen is set up. A `courseid` of 0 or the site home counts as being
  // outside a course.
  const canChangeProfilePicture =
    (!courseid || courseid === site.getSiteHomeId()) &&
    userid === site.getUserId() &&
    site.canUploadFiles() &&
    site.wsAvailable('core_user_update_picture') &&
    !users.isUpdatePictureDisabledInSite()

  async function loadOffers() {
    // Emptied first, so entries built for the previous user object do not linger while the
    // features are asked again.
    offers.value = undefined
    await updateOffers()
  }

  async function updateOffers() {
    if (!user.value) return
    // Calls can overlap; an older one that finishes late finds that it is no longer the latest and
    // leaves `offers` alone.
    const isLatest = latestOffers.begin()
    const found = await qx.$qxUserDelegate.getProfileHandlersFor(user.value, courseid)
    if (isLatest()) offers.value = found
  }

  /** Logs the view. This also tells whether the user has been deleted: the site then refuses it. */
  async function logView() {
    const log = async () => {
      if (user.value) await site.write('core_user_view_user_profile', { userid, courseid })
    }
    const logging = log().catch((failure) => {
      // The refusal is recognised by its text, which must equal the message in the current
      // language.
      isDeleted.value = failure === language.instant('qx.core.userdeleted')
      ignore('log the view')(failure)
    })
    await site.unlessSilent(logging)
    userLoaded.value = true
  }

  async function changeProfilePicture() {
    const pickerTitle = language.instant('qx.user.newpicture')
    const types = qx.$qxFS.getGroupMimeInfo('image', 'mimetypes')
    try {
      const { itemid } = await qx.$qxSitesManager.forCurrentUser(
        qx.$qxFileUploaderHelper.selectAndUploadFile(-1, pickerTitle, undefined, types),
      )
      await util.perform(() => usePicture(itemid), 'qx.user.errorchangepicture', 'qx.core.sending')
    } catch (reason) {
      // There is no reason when the user has closed the picker.
      if (reason) util.showErrorModalDefault(reason, 'qx.user.errorchangepicture')
    }
  }

  async function usePicture(draftItemId: number) {
    const { $qxEvents: events, $qxSitesManager: sites } = qx
    const siteId = (await sites.getSite()).getId()
    const picture = await users.changeProfilePicture(draftItemId, userid)
    // Announced only after the site has accepted the picture, because the event carries the new
    // picture's address.
    events.triggerEverywhere(qxUserProfilePictureUpdated, { siteId, userId: userid, picture })
    sites.updateSiteInfo(siteId).catch(ignore('update the site information'))
    await refreshUser()
  }

  // After a sign-in the profile can open before the registry knows the site's handlers.
  watch([user, () => qx.$qxUserDelegate.isLoaded], loadOffers)
  // Unlike `loadOffers`, this keeps the present entries on screen until the new answers arrive.
  useEvent(qxCoreEventSiteBack, updateOffers)
  watch(isLoaded, logView, { once: true })
  useEvent(qxUserEventProfileRefreshed, ({ user: fresh }) => {
    if (!fresh || fresh.id !== user.value?.id) return
    const { email, city, country } = fresh
    // The details screen triggers this event after its own refresh. Copying into the existing
    // object updates these three fields without replacing the user, which would make the watcher
    // above reload the entries.
    Object.assign(user.value, { email, city, country })
  })

  return {
    userid,
    courseid,
    user,
    title,
    offers,
    userLoaded,
    isDeleted,
    refresh,
    missing,
    canChangeProfilePicture,
    changeProfilePicture,
  }
}
