/*
 * Ties the user services, their store, two screens and two handlers into the application.
 * `configure` only registers things, and `run` then listens for deleted users to drop them from
 * the device. The handlers are named by strings that join a service key from `services` and a
 * method name, so renaming either means changing the string too.
 */
import { ignore } from '@/kernel/log'
import type { Module } from '@/kernel/module'
import { qxCoreEventUserDeleted } from '@/core/events'
import { qxUserAboutState, qxUserProfileState } from './constants'
import { UserDelegate } from './delegate'
import { UserProfileFieldsDelegate } from './fields'
import { qxUserPriority, UserHandlers } from './handlers'
import { userIdOfCall, Users, usersStore } from './user'

/** The people of a site: their names, pictures and profiles. */
export const user: Module = {
  name: 'qx.core.user',
  services: {
    $qxUser: Users,
    $qxUserDelegate: UserDelegate,
    $qxUserHandlers: UserHandlers,
    $qxUserProfileFieldsDelegate: UserProfileFieldsDelegate,
  },
  configure(qx) {
    // Both states share these defaults; 0 stands for "none given", as it does where `useUser`
    // reads the parameters.
    const params = { courseid: 0, userid: 0 }
    qx.$qxSitesFactory.registerStores([usersStore])
    qx.$qxNavigation.states.add(
      {
        name: qxUserProfileState,
        path: '/qx_user-profile',
        openedBy: 'texts',
        params,
        screen: () => import('./screens/profile.vue'),
      },
      {
        name: qxUserAboutState,
        path: '/qx_user-about',
        openedBy: 'texts',
        params,
        screen: () => import('./screens/about.vue'),
      },
    )
    qx.$qxContentLinksDelegate.registerLinkHandler('qxUser', '$qxUserHandlers.linksHandler')
    qx.$qxUserDelegate.registerProfileHandler('qxUser', '$qxUserHandlers.userEmail', qxUserPriority)
  },
  run(qx) {
    qx.$qxEvents.on(qxCoreEventUserDeleted, ({ siteid, params }) => {
      const userId = userIdOfCall(params)
      // An id that is not positive names no user to forget, and a deletion on a site other than
      // the current one is passed over.
      if (userId > 0 && qx.$qxSitesManager.isCurrentSite(siteid)) {
        // Nothing awaits this, so a failure has to be caught here or it would become an unhandled
        // rejection.
        qx.$qxUser.deleteStoredUser(userId, siteid).catch(ignore('forget a deleted user'))
      }
    })
  },
}
