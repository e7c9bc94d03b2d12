/*
 * Leads to a course's participants from the course's options and from links to the site's user
 * list. Both handlers ask the participants service whether the list may be read, and both end at
 * the same screen, the link by way of a redirect that can name another site.
 */
import { peopleOutline } from 'ionicons/icons'
import type { Services } from '@/kernel/services'
import type { ContentLinkHandler } from '@/core/components/contentlinks/handler'
import type { CourseOptionHandler } from '@/core/components/courses/delegate'
import { participantsFeature } from './participants'

/** The ways to a course's participants: its option, and links. */
export class ParticipantsHandlers {
  constructor(private readonly qx: Services) {}

  coursesNavHandler(): CourseOptionHandler {
    const { $qxaParticipants: participants, $qxNavigation: navigation } = this.qx
    return {
      // Guests are refused without a request. Otherwise the course's navigation options decide,
      // even with false, and only when they say nothing is the site asked.
      isEnabledForCourse: (courseId, access, navOptions) =>
        access.type !== 'guest' &&
        (navOptions?.participants ?? participants.isPluginEnabledForCourse(courseId)),
      getController: () => (option) => {
        option.icon = peopleOutline
        option.title = 'qxa.participants.participants'
        option.class = 'qxa-participants-handler'
        option.action = (_event, course) => navigation.go('site.participants', { course })
      },
    }
  }

  linksHandler(): ContentLinkHandler {
    const { $qxaParticipants: participants, $qxContentLinkHandlerFactory: factory } = this.qx
    return factory.createChild('/user/index.php', participantsFeature, false, {
      // Grade report links can contain the same path, so they are excluded here.
      isEnabled: (siteId, url, { id }, courseId) =>
        !url.includes('/grade/report/') &&
        participants.isPluginEnabledForCourse(parseInt(id, 10) || courseId, siteId),
      getActions: (_siteIds, _url, { id }, courseId) => {
        // A link with id=3 gives course 3. Without a usable id, parseInt gives NaN and the course
        // passed in is taken.
        const params = { course: { id: parseInt(id, 10) || courseId } }
        const action = (siteid?: string) =>
          this.qx.$qxNavigation.go('redirect', { siteid, state: 'site.participants', params })
        return [{ action }]
      },
    })
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaParticipantsHandlers: ParticipantsHandlers
  }
}
