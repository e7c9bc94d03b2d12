/*
 * Connects notes with the profile, the course options and the periodic tasks. Each public factory
 * returns a handler whose functions pass the work on to the notes services. The answers on whether
 * a course allows adding or viewing are kept in two caches, which the constructor empties when the
 * courses or a profile are refreshed. The profile action opens the form as a dialog, at most one
 * for each visited screen.
 */
import { readerOutline } from 'ionicons/icons'
import type { Visit } from '@/kernel/navigation/visit'
import type { Services } from '@/kernel/services'
import type { PeriodicTask } from '@/core/background/cron'
import { qxCoursesEventMyCoursesRefreshed } from '@/core/components/courses/constants'
import type { CourseOptionHandler } from '@/core/components/courses/delegate'
import {
  qxUserEventProfileRefreshed,
  qxUserProfileHandlersTypeCommunication,
} from '@/core/components/user/constants'
import type { ProfileHandler } from '@/core/components/user/delegate'
import { EnabledCache } from '@/core/sites/enabled-cache'

const syncTaskInterval = 600000

/** The profile action that adds a note, the course option that lists them, and their periodic task. */
export class NotesHandlers {
  readonly #canAdd: EnabledCache
  readonly #canView: EnabledCache
  /** The screens that a form is open on. */
  readonly #screensWithForm = new Set<Visit | undefined>()

  constructor(private readonly qx: Services) {
    this.#canAdd = new EnabledCache(qx)
    this.#canView = new EnabledCache(qx)
    // Without these listeners a refresh would go on showing the options decided by the earlier
    // answers.
    qx.$qxEvents.on(qxCoursesEventMyCoursesRefreshed, () => this.clearCoursesNavCache())
    qx.$qxEvents.on(qxUserEventProfileRefreshed, ({ courseid }) => this.clearAddNoteCache(courseid))
  }

  /** Forgets whether the user may add notes, in one course or in all. */
  clearAddNoteCache(courseId?: number) {
    // An id of 0 counts like a missing one and clears the answers for all courses.
    if (courseId) this.#canAdd.at(courseId).forget()
    else this.#canAdd.clear()
  }

  clearCoursesNavCache() {
    this.#canView.clear()
  }

  addNote(): ProfileHandler {
    const { $qxaNotes: notes, $qxSite: site } = this.qx
    return {
      type: qxUserProfileHandlersTypeCommunication,
      isEnabled: () => notes.isPluginAddNoteEnabled(),
      // The order spares requests: without a course, or on the user's own profile, the result is
      // false before the cache or the site is asked.
      isEnabledForUser: async (user, courseId) =>
        !!courseId &&
        user.id !== site.getUserId() &&
        this.#canAdd.at(courseId).get(() => notes.isPluginAddNoteEnabledForCourse(courseId)),
      getController: (user, courseId) => (entry) => {
        entry.icon = readerOutline
        entry.title = 'qxa.notes.addnewnote'
        entry.class = 'qxa-notes-add-handler'
        entry.action = () => this.#openForm(user.id, courseId)
      },
    }
  }

  coursesNav(): CourseOptionHandler {
    const { $qxaNotes: notes, $qxNavigation: navigation } = this.qx
    return {
      isEnabled: () => notes.isPluginViewNotesEnabled(),
      // Guests are turned away first. A `notes` value in `navOptions` decides next, even when it
      // is false, because `??` moves on to the cached check only for null or undefined.
      isEnabledForCourse: (courseId, access, navOptions) =>
        access.type !== 'guest' &&
        (navOptions?.notes ??
          this.#canView.at(courseId).get(() => notes.isPluginViewNotesEnabledForCourse(courseId))),
      getController: () => (option) => {
        option.icon = readerOutline
        option.title = 'qxa.notes.notes'
        option.class = 'qxa-notes-view-handler'
        option.action = (_event, course) => navigation.go('site.notes-types', { course })
      },
    }
  }

  syncHandler(): PeriodicTask {
    return {
      execute: (siteId) => this.qx.$qxaNotesSync.syncAllNotes(siteId),
      // Names no site, unlike `execute`, which passes on the one it is given.
      catchUp: () => this.qx.$qxaNotesSync.syncAllNotes(),
      // The empty condition matches any note in the store, whatever its course or person.
      hasWaitingWork: (siteId) => this.qx.$qxaNotesOffline.store.has({}, siteId),
      getInterval: () => syncTaskInterval,
      isSync: () => true,
      usesNetwork: () => true,
    }
  }

  #openForm(userId: number, courseId: number) {
    const { $qxNavigation: navigation, $qxOverlays: overlays } = this.qx
    // Kept in a variable because the user may be on another screen when the form closes. Removing
    // the current visit then would leave this one marked, and its form could not be opened again.
    const screen = navigation.current
    // The form loads lazily, so a second tap can come before it blocks the page.
    if (this.#screensWithForm.has(screen)) return
    this.#screensWithForm.add(screen)
    // Uses `close`, which gets its value only below, so it must not run before `showDialog` has
    // returned.
    const onClose = () => {
      this.#screensWithForm.delete(screen)
      close()
    }
    const props = { userId, courseId, onClose }
    const close = overlays.showDialog(() => import('./ui/AddNoteModal.vue'), props)
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaNotesHandlers: NotesHandlers
  }
}
