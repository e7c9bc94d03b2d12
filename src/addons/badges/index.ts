/*
 * Registers the badge services, screens, profile entry and links with the program. Handlers are
 * named as texts of the form service.method, so renaming a method in the handlers class means
 * changing its text here too.
 */
import type { Module } from '@/kernel/module'
import { Badges } from './badges'
import { BadgesHandlers } from './handlers'

const qxaBadgesPriority = 50

/** The badges that a user has earned. */
export const badges: Module = {
  name: 'qx.addons.badges',
  services: { $qxaBadges: Badges, $qxaBadgesHandlers: BadgesHandlers },
  configure(qx) {
    // Has to match the start of the cache keys that the badge service builds, or a completion
    // change would reach none of them.
    qx.$qxChanges.shownBy('completion', 'qxaBadges:')
    qx.$qxNavigation.states.add(
      {
        name: 'site.userbadges',
        path: '/userbadges',
        openedBy: 'texts',
        params: { courseid: null, userid: null },
        // Imported on demand, so the screen's code loads only when it is needed.
        screen: () => import('./screens/userbadges.vue'),
      },
      {
        name: 'site.issuedbadge',
        path: '/issuedbadge',
        openedBy: 'texts',
        params: { cid: null, uid: null, uniquehash: null },
        screen: () => import('./screens/issuedbadge.vue'),
      },
    )
    qx.$qxUserDelegate.registerProfileHandler(
      'qxaBadges',
      '$qxaBadgesHandlers.userProfile',
      qxaBadgesPriority,
    )
    const { $qxContentLinksDelegate: links } = qx
    links.registerLinkHandler('qxaBadges:myBadges', '$qxaBadgesHandlers.myBadgesLinksHandler')
    links.registerLinkHandler('qxaBadges:badge', '$qxaBadgesHandlers.badgeLinksHandler')
  },
}
