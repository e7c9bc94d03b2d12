import { shallowReactive } from 'vue'
import { Latest } from '@/kernel/latest'
import { ignore } from '@/kernel/log'
import type { HandlerSource } from '@/kernel/resolve'
import type { Services } from '@/kernel/services'
import { qxCoreEventSiteBack } from '@/core/events'
import { HandlerRegistry, type Handler } from '@/core/sites/handler-registry'
import type { EntryInitialiser } from '@/core/ui/entries'
import { allPromises } from '@/core/util/promises'
import {
  qxCoursesAccessMethods,
  qxCoursesEventCourseOptionsInvalidated,
  qxCoursesEventMyCoursesRefreshed,
} from './constants'
import type { CourseWithOptions, OptionMap } from './records'
import type { Course } from './wire'

/** How the user reaches a course. */
export interface CourseAccess {
  type: keyof typeof qxCoursesAccessMethods
}

/** What an option of a course shows and does. */
export interface CourseOption {
  /** An icon from `ionicons/icons`, or the URL of an SVG. */
  icon: string
  /** A language key. */
  title: string
  /** A style class of the row. */
  class?: string
  /** An action sheet stays open unless this answers true or opens another screen. */
  action?(event: Event, course: Course): unknown
}

/** Adds an option to courses, such as their grades or participants. */
export interface CourseOptionHandler extends Handler {
  /**
   * False or a refusal hides the option. After any other failure, the handler is asked again once the site
   * answers. The option maps are absent when the site has none.
   */
  isEnabledForCourse(
    courseId: number,
    accessData: CourseAccess,
    navOptions?: OptionMap,
    admOptions?: OptionMap,
  ): boolean | Promise<boolean>
  getController(courseId: number): EntryInitialiser<CourseOption>
}

export interface OptionView {
  controller: EntryInitialiser<CourseOption>
  priority: number
}

/** Reactive, and refilled in place whenever the site's handlers change. */
export type OptionList = readonly OptionView[]

type ListAnswer<Wait> = Wait extends true ? Promise<OptionList> : OptionList

interface OptionRequest {
  refresh?: boolean
  navOptions?: OptionMap
  admOptions?: OptionMap
}

class CourseEntry {
  readonly handlers = shallowReactive<OptionView[]>([])
  readonly latest = new Latest()
  readonly computed = Promise.withResolvers<OptionList>()
  isPending = true

  constructor(
    readonly courseId: number,
    readonly access: CourseAccess,
    readonly request: OptionRequest,
  ) {}

  answer<Wait extends boolean>(wait?: Wait): ListAnswer<Wait> {
    return (wait ? this.computed.promise : this.handlers) as ListAnswer<Wait>
  }
}

/** The options that features add to courses, computed once per course and kind of access. */
export class CoursesDelegate extends HandlerRegistry<CourseOptionHandler> {
  protected override readonly kind = 'course option handler'
  readonly #courses = new Map<number, CourseEntry>()
  readonly #loaded = shallowReactive(new Set<number>())

  constructor(qx: Services) {
    super(qx)
    // Handlers that have failed while the site did not answer are asked again.
    qx.$qxEvents.on(qxCoreEventSiteBack, () => this.onUpdated())
  }

  protected override featureName(key: string): string {
    return `$qxCoursesDelegate_${key}`
  }

  protected override onUpdated() {
    for (const entry of this.#courses.values()) void this.#compute(entry)
  }

  /** Screens show options with a higher priority first. Answers false when the name is taken. */
  registerNavHandler(
    addon: string,
    handler: HandlerSource<CourseOptionHandler>,
    priority: number,
  ): boolean {
    return this.register(addon, handler, priority)
  }

  updateNavHandlers(): Promise<true> {
    return this.updateHandlers()
  }

  /**
   * The options for usual access. The list may still be empty and fills when they are known; with
   * `waitForPromise` it comes only then.
   */
  getNavHandlersFor<Wait extends boolean = false>(
    courseId: number,
    refresh = false,
    navOptions?: OptionMap,
    admOptions?: OptionMap,
    waitForPromise?: Wait,
  ): ListAnswer<Wait> {
    const entry = this.#entryFor(courseId, 'default', { refresh, navOptions, admOptions })
    return entry.answer(waitForPromise)
  }

  /** Like `getNavHandlersFor`, for a user who is in the course as a guest. */
  getNavHandlersForGuest<Wait extends boolean = false>(
    courseId: number,
    refresh = false,
    navOptions?: OptionMap,
    admOptions?: OptionMap,
    waitForPromise?: Wait,
  ): ListAnswer<Wait> {
    const entry = this.#entryFor(courseId, 'guest', { refresh, navOptions, admOptions })
    return entry.answer(waitForPromise)
  }

  /** The options for usual access. Reads the course's option maps into the record if it lacks them. */
  async getNavHandlersForCourse(
    course: CourseWithOptions,
    refresh = false,
    waitForPromise = false,
  ): Promise<OptionList> {
    if (refresh || !course.navOptions || !course.admOptions) {
      const reading = this.qx.$qxCourses.getCoursesOptions([course.id])
      const options = await this.qx.$qxSitesManager.forCurrentUser(reading)
      course.navOptions = options.navOptions[course.id]
      course.admOptions = options.admOptions[course.id]
    }
    const { id, navOptions, admOptions } = course
    return this.getNavHandlersFor(id, refresh, navOptions, admOptions, waitForPromise)
  }

  /** What the options of a list show and do, highest priority first. Fit for a `computed`. */
  describe(list: OptionList): CourseOption[] {
    return list
      .toSorted((a, b) => b.priority - a.priority)
      .map(({ controller }) => {
        const option: CourseOption = { icon: '', title: '' }
        controller(option)?.()
        return option
      })
  }

  /** Whether the course's list has been computed since it was last cleared. Reactive. */
  areNavHandlersLoadedFor(courseId: number): boolean {
    return this.#loaded.has(courseId)
  }

  /** Forgets the options of one course, or of all. */
  clearCoursesHandlers(courseId?: number) {
    if (courseId) {
      this.#courses.delete(courseId)
      this.#loaded.delete(courseId)
    } else {
      this.#courses.clear()
      this.#loaded.clear()
    }
  }

  /** Like `clearCoursesHandlers`, but also invalidates cached answers and tells the screens with options. */
  async clearAndInvalidateCoursesOptions(courseId?: number): Promise<void> {
    const { $qxCourses: courses, $qxEvents: events } = this.qx
    events.trigger(qxCoursesEventMyCoursesRefreshed)
    const invalidation = allPromises([
      courses.invalidateUserNavigationOptions(),
      courses.invalidateUserAdministrationOptions(),
    ])
    this.clearCoursesHandlers(courseId)
    await invalidation.finally(() => events.trigger(qxCoursesEventCourseOptionsInvalidated))
  }

  #entryFor(courseId: number, type: CourseAccess['type'], request: OptionRequest): CourseEntry {
    const known = this.#courses.get(courseId)
    // A list computed without the option maps may lack options.
    const isComplete = known?.request.navOptions || !request.navOptions
    if (known?.access.type === type && isComplete && (known.isPending || !request.refresh)) {
      return known
    }
    const entry = new CourseEntry(courseId, { type }, request)
    this.#courses.set(courseId, entry)
    void this.#compute(entry)
    return entry
  }

  /**
   * Asks the handlers for an entry's options. An entry that is replaced or cleared meanwhile still answers
   * those who wait for it.
   */
  async #compute(entry: CourseEntry) {
    const isLatest = entry.latest.begin()
    const siteId = this.qx.$qxSite.getId()
    const views = await this.#askHandlers(entry)
    if (!isLatest()) return
    if (siteId && siteId === this.qx.$qxSite.getId()) {
      entry.handlers.splice(0, entry.handlers.length, ...views)
      if (this.#courses.get(entry.courseId) === entry) this.#loaded.add(entry.courseId)
    }
    entry.isPending = false
    entry.computed.resolve(entry.handlers)
  }

  async #askHandlers({ courseId, access, request }: CourseEntry): Promise<OptionView[]> {
    const { navOptions, admOptions } = request
    const ask = async (handler: CourseOptionHandler, priority: number) => {
      if (!(await handler.isEnabledForCourse(courseId, access, navOptions, admOptions))) return []
      return [{ controller: handler.getController(courseId), priority }]
    }
    const views = await Promise.all(
      this.entries.map(({ key, handler, priority }) =>
        ask(handler, priority).catch(ignore(`ask the course option ${key}`)),
      ),
    )
    return views.flatMap((view) => view ?? [])
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxCoursesDelegate: CoursesDelegate
  }
}
