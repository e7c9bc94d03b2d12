/*
 * Ties the notes into the app. `configure` registers the store for unsent notes, two lazily loaded
 * screens, the profile action and the course option; `run` adds the periodic synchronisation. The
 * handlers are named as text, service first and then method, so renaming either one means changing
 * the text here too.
 */
import type { Module } from '@/kernel/module'
import { NotesHandlers } from './handlers'
import { Notes } from './notes'
import { NotesOffline, offlineNotesSchema } from './offline'
import { NotesSync } from './sync'

const qxaNotesPriority = 200
const qxaNotesAddNotePriority = 200

/** Notes about the people of a course, written with or without a connection. */
export const notes: Module = {
  name: 'qx.addons.notes',
  services: {
    $qxaNotes: Notes,
    $qxaNotesOffline: NotesOffline,
    $qxaNotesSync: NotesSync,
    $qxaNotesHandlers: NotesHandlers,
  },
  configure(qx) {
    // The schema comes from the same module as the offline service, which keeps its unsent notes
    // in that store.
    qx.$qxSitesFactory.registerStores([offlineNotesSchema])
    qx.$qxNavigation.states.add(
      {
        name: 'site.notes-types',
        path: '/notes-types',
        params: { course: null },
        screen: () => import('./screens/types.vue'),
      },
      {
        name: 'site.notes-list',
        path: '/notes-list',
        params: { courseid: null, type: null },
        screen: () => import('./screens/list.vue'),
      },
    )
    qx.$qxUserDelegate.registerProfileHandler(
      'qxaNotes:addNote',
      '$qxaNotesHandlers.addNote',
      qxaNotesAddNotePriority,
    )
    qx.$qxCoursesDelegate.registerNavHandler(
      'qxaNotes',
      '$qxaNotesHandlers.coursesNav',
      qxaNotesPriority,
    )
  },
  run(qx) {
    // The task sends waiting notes without a notes screen being open.
    qx.$qxCronDelegate.register('qxaNotes', '$qxaNotesHandlers.syncHandler')
  },
}
