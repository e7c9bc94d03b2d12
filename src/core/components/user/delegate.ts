import { ignore } from '@/kernel/log'
import type { HandlerSource } from '@/kernel/resolve'
import { HandlerRegistry, type Handler } from '@/core/sites/handler-registry'
import type { EntryInitialiser } from '@/core/ui/entries'
import type { OptionMap } from '../courses/records'
import {
  qxUserProfileHandlersTypeNewPage,
  type qxUserProfileHandlersTypeAction,
  type qxUserProfileHandlersTypeCommunication,
} from './constants'
import type { User } from './wire'

export type ProfileHandlerType =
  | typeof qxUserProfileHandlersTypeNewPage
  | typeof qxUserProfileHandlersTypeCommunication
  | typeof qxUserProfileHandlersTypeAction

/** What a row or button of a profile shows and does. */
export interface ProfileEntry {
  /** A language key. */
  title: string
  /** An icon from `ionicons/icons`. */
  icon?: string
  class?: string
  /** Hides the entry, unless it is a communication button. */
  hidden?: boolean
  /** Shows a spinner in an action button. */
  spinner?: boolean
  action(event: Event): unknown
}

/** Adds a row or button to the profiles of the users that it applies to. */
export interface ProfileHandler extends Handler {
  /** A row that opens another screen when absent. */
  type?: ProfileHandlerType
  /**
   * Whether the entry applies to a user. A rejection hides it until the site answers, and the profile asks
   * again. `courseId` is 0 outside a course; the options are then those of the site home.
   */
  isEnabledForUser(
    user: User,
    courseId: number,
    navOptions?: OptionMap,
    admOptions?: OptionMap,
  ): unknown
  getController(user: User, courseId: number): EntryInitialiser<ProfileEntry>
}

/** A handler that applies to a user. */
export interface ProfileOffer {
  key: string
  type: ProfileHandlerType
  priority: number
  controller: EntryInitialiser<ProfileEntry>
}

interface CourseOptions {
  nav?: OptionMap
  adm?: OptionMap
}

/** The actions that features add to user profiles. */
export class UserDelegate extends HandlerRegistry<ProfileHandler> {
  protected override readonly kind = 'profile handler'

  protected override featureName(key: string): string {
    return `$qxUserDelegate_${key}`
  }

  /** Answers false, and keeps the first handler, when the key is taken. */
  registerProfileHandler(
    component: string,
    handler: HandlerSource<ProfileHandler>,
    priority?: number,
  ): boolean {
    return this.register(component, handler, priority)
  }

  updateProfileHandlers(): Promise<true> {
    return this.updateHandlers()
  }

  /**
   * The handlers that apply to a user, highest priority first. If the course options cannot be read, only the
   * handlers that depend on them are missing.
   */
  async getProfileHandlersFor(user: User, courseId = 0): Promise<ProfileOffer[]> {
    const reading = this.#readOptions(courseId)
    const options = await reading.catch(
      ignore('read the course options', (): CourseOptions => ({})),
    )
    const offers = this.entries.map(async ({ key, handler, priority }) => {
      if (!(await handler.isEnabledForUser(user, courseId, options.nav, options.adm))) return []
      const type = handler.type ?? qxUserProfileHandlersTypeNewPage
      return [{ key, type, priority, controller: handler.getController(user, courseId) }]
    })
    const settled = await Promise.all(offers.map((offer) => offer.catch(ignore('ask a handler'))))
    return settled.flatMap((offer) => offer ?? [])
  }

  async #readOptions(courseId: number): Promise<CourseOptions> {
    const { $qxCourses: courses, $qxSitesManager: sites } = this.qx
    const ids = (await courses.getUserCourses(true)).map(({ id }) => id)
    const { navOptions, admOptions } = await courses.getCoursesOptions(ids)
    const id = courseId || (await sites.getSiteHomeId())
    return { nav: navOptions[id], adm: admOptions[id] }
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxUserDelegate: UserDelegate
  }
}
