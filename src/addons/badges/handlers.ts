/*
 * Offers the badge screens on user profiles and for two kinds of links. Each method returns a
 * handler that asks the badge service whether the site supports badges, and whose action then
 * navigates. The list and the single badge are separate states, reached by separate link patterns.
 */
import { trophyOutline } from 'ionicons/icons'
import type { Params } from '@/kernel/navigation/states'
import type { Services } from '@/kernel/services'
import type { ContentLinkHandler, OfferedAction } from '@/core/components/contentlinks/handler'
import type { ProfileHandler } from '@/core/components/user/delegate'

/** The ways to the badge screens: from a profile, and by links. */
export class BadgesHandlers {
  constructor(private readonly qx: Services) {}

  userProfile(): ProfileHandler {
    return {
      isEnabled: () => this.qx.$qxaBadges.isPluginEnabled(),
      // Without navigation options, or without a `badges` entry in them, the profile shows no
      // badge entry.
      isEnabledForUser: (_user, _courseId, navOptions) => navOptions?.badges ?? false,
      getController: (user, courseId) => (entry) => {
        // A course id of 0 or `undefined` becomes `null`, the default of this parameter in the
        // state.
        const params = { courseid: courseId || null, userid: user.id }
        entry.icon = trophyOutline
        entry.title = 'qxa.badges.badges'
        entry.action = () => this.qx.$qxNavigation.go('site.userbadges', params)
      },
    }
  }

  myBadgesLinksHandler(): ContentLinkHandler {
    const { $qxaBadges: badges, $qxContentLinkHandlerFactory: factory } = this.qx
    return factory.createChild('/badges/mybadges.php', '$qxUserDelegate_qxaBadges', false, {
      isEnabled: (siteId) => badges.isPluginEnabled(siteId),
      getActions: () => this.#open('site.userbadges', { courseid: 0 }),
    })
  }

  badgeLinksHandler(): ContentLinkHandler {
    const { $qxaBadges: badges, $qxContentLinkHandlerFactory: factory } = this.qx
    // `hash=` must follow `?` or `&`, so a parameter whose name merely ends in "hash" does not
    // match.
    return factory.createChild(/\/badges\/badge\.php.*[?&]hash=/, '', false, {
      isEnabled: (siteId) => badges.isPluginEnabled(siteId),
      getActions: (_siteIds, _url, { hash }) =>
        this.#open('site.issuedbadge', { cid: 0, uniquehash: hash }),
    })
  }

  #open(state: string, params: Params): OfferedAction[] {
    // The site id arrives when the action runs, so one offer can serve whichever account is
    // chosen.
    return [{ action: (siteId) => this.qx.$qxContentLinksHelper.goInSite(state, params, siteId) }]
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaBadgesHandlers: BadgesHandlers
  }
}
