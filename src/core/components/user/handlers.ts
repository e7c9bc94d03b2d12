/*
 * Builds two handlers as plain objects: a mail button for other people's profiles, and a
 * translation of links to user pages into a move to the profile screen. Both reach the application
 * through the one `qx` given to the constructor.
 */
import { mailOutline } from 'ionicons/icons'
import type { Services } from '@/kernel/services'
import type { ContentLinkHandler } from '../contentlinks/handler'
import { qxUserProfileHandlersTypeCommunication, qxUserProfileState } from './constants'
import type { ProfileHandler } from './delegate'

export const qxUserPriority = 700

/** The e-mail button of a profile, and links to the site's profile pages. */
export class UserHandlers {
  constructor(private readonly qx: Services) {}

  userEmail(): ProfileHandler {
    return {
      type: qxUserProfileHandlersTypeCommunication,
      // The signed-in user's id is read at the time of asking, so the answer follows the account
      // then in use.
      isEnabledForUser: ({ id, email }) => !!email && id !== this.qx.$qxSite.getUserId(),
      getController: (user) => (entry) => {
        entry.icon = mailOutline
        entry.title = 'qx.user.sendemail'
        // The address is read at the click, so a change made to this `user` object after the entry
        // was built still counts.
        entry.action = () => this.qx.$qxUtil.openInBrowser(`mailto:${user.email}`)
      },
    }
  }

  linksHandler(): ContentLinkHandler {
    const { $qxContentLinkHandlerFactory: factory, $qxContentLinksHelper: links } = this.qx
    return factory.createChild(/\/user\/(view|profile)\.php.*[?&]id=\d/, '', false, {
      // A link such as `/grade/report/user/view.php?id=4` also matches the pattern above, but
      // leads to a grade report.
      isEnabled: (_siteId, url) => !url.includes('/grade/report/'),
      getActions: (_siteIds, _url, { id, course }) => {
        // `id=4&course=2` gives user 4 in course 2. Without a course, `parseInt` gives NaN, which
        // becomes 0, the value for "outside a course".
        const params = { userid: parseInt(id, 10), courseid: parseInt(course, 10) || 0 }
        return [{ action: (siteId) => links.goInSite(qxUserProfileState, params, siteId) }]
      },
    })
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxUserHandlers: UserHandlers
  }
}
