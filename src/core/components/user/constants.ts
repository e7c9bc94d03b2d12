import type { User } from './wire'

export const qxUserProfileState = 'site.qx_user-profile'
export const qxUserAboutState = 'site.qx_user-about'

/** A profile or details screen was refreshed. */
export const qxUserEventProfileRefreshed = 'user_profile_refreshed'
/** The signed-in user has a new picture. Triggered in all windows. */
export const qxUserProfilePictureUpdated = 'user_profile_picture_updated'

/** A list row that opens another screen. */
export const qxUserProfileHandlersTypeNewPage = 'newpage'
/** An icon button below the user's name. */
export const qxUserProfileHandlersTypeCommunication = 'communication'
/** A full-width button at the end of the profile. */
export const qxUserProfileHandlersTypeAction = 'action'

declare module '@/core/events' {
  interface EventMap {
    /** `courseid` is 0 outside a course; `user` is absent when none could be loaded. */
    [qxUserEventProfileRefreshed]: { courseid: number; userid: number; user?: User }
    [qxUserProfilePictureUpdated]: { siteId: string; userId: number; picture: string }
  }
}
