/*
 * Turns links to the message page of a site into steps within the app. The two patterns complement
 * each other: a digit after `id`, `user1` or `user2` makes it a link to a conversation, and
 * without one it leads to the list.
 */
import type { Services } from '@/kernel/services'
import type { ContentLinkHandler } from '@/core/components/contentlinks/handler'
import { discussionState, menuFeature, messagesState } from './constants'

export function indexLinks(qx: Services): ContentLinkHandler {
  const pattern = /\/message\/index\.php(?!.*[?&](id|user1|user2)=\d)/
  const open = (siteid?: string) =>
    qx.$qxNavigation.go('redirect', { siteid, state: messagesState, params: {} })
  return qx.$qxContentLinkHandlerFactory.createChild(pattern, menuFeature, false, {
    isEnabled: (siteId) => qx.$qxaMessages.isPluginEnabled(siteId),
    getActions: () => [{ action: open }],
  })
}

export function discussionLinks(qx: Services): ContentLinkHandler {
  const pattern = /\/message\/index\.php.*[?&](id|user1|user2)=\d/
  const feature = '$qxUserDelegate_qxaMessages:sendMessage'
  // `user1` is the user whose conversation it is, so every account is asked whether it is theirs.
  return qx.$qxContentLinkHandlerFactory.createChild(pattern, feature, true, {
    async isEnabled(siteId, _url, { id, user1, user2 }) {
      // A link with only `user1` names no partner and is refused before the site is looked up.
      if (!(id || user2) || !(await qx.$qxaMessages.isPluginEnabled(siteId))) return false
      const site = await qx.$qxSitesManager.getSite(siteId)
      return user1 === undefined || parseInt(user1, 10) === site.getUserId()
    },
    getActions(_siteIds, _url, { id, user2 }) {
      // `id` goes before `user2`: `?id=5` gives 5 and `?user1=3&user2=6` gives 6. With neither
      // this would be NaN, which `isEnabled` rules out.
      const params = { userId: parseInt(id || user2, 10) }
      const { $qxContentLinksHelper: links } = qx
      return [{ action: (siteId) => links.goInSite(discussionState, params, siteId) }]
    },
  })
}
