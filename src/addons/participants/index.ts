/*
 * Registers the participants screen, its services and the two ways to reach it. The delegates get
 * each handler as a service name and method name in one string.
 */
import type { Module } from '@/kernel/module'
import { ParticipantsHandlers } from './handlers'
import { Participants } from './participants'

const qxaParticipantsPriority = 600

/** The list of the people in a course. */
export const participants: Module = {
  name: 'qx.addons.participants',
  services: { $qxaParticipants: Participants, $qxaParticipantsHandlers: ParticipantsHandlers },
  configure(qx) {
    qx.$qxNavigation.states.add({
      name: 'site.participants',
      path: '/participants',
      params: { course: null },
      // Imported on demand, so the screen's code is loaded when it is first needed.
      screen: () => import('./screens/list.vue'),
    })
    qx.$qxCoursesDelegate.registerNavHandler(
      'qxaParticipants',
      '$qxaParticipantsHandlers.coursesNavHandler',
      qxaParticipantsPriority,
    )
    qx.$qxContentLinksDelegate.registerLinkHandler(
      'qxaParticipants',
      '$qxaParticipantsHandlers.linksHandler',
    )
  },
}
