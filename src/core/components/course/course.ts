import { markRaw } from 'vue'
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { qxCoreEventCompletionModuleViewed } from '@/core/events'
import type { Site } from '@/core/sites/site'
import type { PreSets } from '@/core/sites/types'
import { Refusal } from '@/core/util/refusal'
import { InFlight } from '@/core/util/in-flight'
import { promiseWorks } from '@/core/util/promises'
import { isFalseOrZero, isSameJson } from '@/core/util/records'
import { deviceTime } from '@/core/util/times'
import { hasContents, toKnownType } from './module-types'
import { getSectionsModules, idsOfClosedParts } from './sections'
import type { CompletionStatuses, CourseModule, CourseSection, ModuleContent } from './types'
import type { BasicInfoAnswer, CompletionStatus, ModuleBasicInfo, SectionRecord } from './wire'

const cacheKeys = {
  sections: (courseId: number) => `qxCourse:sections:${courseId}`,
  contents: (courseId: number) => `qxCourse:contents:${courseId}`,
  module: (moduleId: number) => `qxCourse:module:${moduleId}`,
  instance: (id: number, type: string) => `qxCourse:moduleByInstance:${type}:${id}`,
  completion: (courseId: number, userId: number) =>
    `qxCourse:activitiescompletion:${courseId}:${userId}`,
}

const automaticTracking = 2

/** Milliseconds for which a screen may go on with the contents that a module has. */
const contentsLifetime = 300_000

type GradeField = 'advancedgrading' | 'grade' | 'gradecat' | 'gradepass' | 'outcomes' | 'scale'

/** How a module is graded; what is not set is false. */
export type GradeInfo = { [Field in GradeField]: NonNullable<ModuleBasicInfo[Field]> | false }

/** Reads the contents of courses. Rejects, without a reason, if something is not found. */
export class Course {
  readonly #contents = new InFlight<Promise<SectionRecord[]>>()

  constructor(private readonly qx: Services) {}

  /**
   * Sections with their modules. These may lack their `contents`, since the cached answer to a call that left
   * them out serves, too.
   */
  async getSections(
    courseId: number,
    excludeModules = false,
    excludeContents = false,
    preSets: PreSets = {},
    siteId?: string,
  ): Promise<CourseSection[]> {
    const site = await this.#site(siteId)
    const options = sectionOptions(excludeModules, excludeContents)
    const sections = await site.read(
      'core_course_get_contents',
      { courseid: courseId, options },
      {
        shutsOut: idsOfClosedParts,
        ...preSets,
        cacheKey: cacheKeys.sections(courseId),
        getCacheUsingCacheKey: true,
      },
    )
    const dropsLast = courseId === site.getSiteHomeId() && !this.hasSiteHomeSection(site)
    return (dropsLast ? sections.slice(0, -1) : sections).map((section) => ({
      ...section,
      modules: section.modules?.map(toModule),
    }))
  }

  /** Whether the site home shows a section of its own beside the main menu. */
  hasSiteHomeSection(site: Site): boolean {
    const numsections = site.getStoredConfig('numsections')
    return numsections !== '' && !isFalseOrZero(numsections)
  }

  async getSection(
    courseId: number,
    excludeModules: boolean,
    excludeContents: boolean,
    sectionId: number,
    preSets?: PreSets,
  ): Promise<CourseSection> {
    const { $qxLang: language } = this.qx
    if (sectionId < 0) return language.translateAndReject('qx.course.errorinvalidsection')
    const sections = await this.getSections(courseId, excludeModules, excludeContents, preSets)
    const section = sections.find(({ id }) => id === sectionId)
    return section ?? language.translateAndReject('qx.course.errorunknownsection')
  }

  /** One module with its contents. `preferCache` beats `ignoreCache`. */
  async getModule(
    moduleId: number,
    courseId?: number,
    sectionId?: number,
    preferCache = false,
    ignoreCache = false,
    siteId?: string,
  ): Promise<CourseModule & { course: number }> {
    if (!moduleId) return Promise.reject()
    const site = await this.#site(siteId)
    const course = courseId || (await this.getModuleBasicInfo(moduleId, site.getId())).course
    const options = [{ name: 'cmid', value: moduleId }]
    if (sectionId) options.push({ name: 'sectionid', value: sectionId })
    const preSets: PreSets = {
      cacheKey: cacheKeys.module(moduleId),
      omitExpires: preferCache,
      ...(ignoreCache && !preferCache && { getFromCache: 0, emergencyCache: 0 }),
    }
    const sections = await site
      .read('core_course_get_contents', { courseid: course, options }, preSets)
      .catch(
        ignore('read one module', () =>
          this.getSections(course, false, false, preSets, site.getId()),
        ),
      )
    const module = getSectionsModules(sections).find(({ id }) => id === Number(moduleId))
    return module ? Object.assign(toModule(module), { course }) : Promise.reject()
  }

  /**
   * Fills `contents` of the given record, unless they are recent. Old ones stay if newer ones cannot be read.
   */
  async loadModuleContents(
    module: CourseModule,
    courseId?: number,
    sectionId?: number,
    preferCache = false,
    ignoreCache = false,
    siteId?: string,
  ): Promise<void> {
    const isKnown = !preferCache && !ignoreCache && !!module.contents?.length
    if (isKnown && isRecent(module)) return
    const site = await this.#site(siteId)
    // Older sites always send the contents with the course.
    if (!site.isVersionGreaterEqualThan('2.9') || (isKnown && !site.isAnswering())) return
    const reading = [sectionId, preferCache, ignoreCache, site.getId()] as const
    const found = this.getModule(module.id, courseId, ...reading)
    takeContents(module, await (isKnown ? found.catch(ignore('read newer contents')) : found))
  }

  /** Like `loadModuleContents`, for a list: modules that ask at the same time share a request. */
  async loadListedContents(module: CourseModule, courseId: number, siteId?: string): Promise<void> {
    const site = await this.#site(siteId)
    // While the site does not answer, takes the contents that were read for the download: they fit its files.
    if (!module.contents?.length && site.isAnswering()) {
      const reading = this.#contents.join(`${site.getId()}:${courseId}`, () =>
        site.read(
          'core_course_get_contents',
          { courseid: courseId, options: sectionOptions(false, false) },
          { cacheKey: cacheKeys.contents(courseId) },
        ),
      )
      const sections = await reading.catch(ignore('read the contents of a course'))
      const modules = getSectionsModules(sections)
      takeContents(
        module,
        modules.find(({ id }) => id === module.id),
      )
    }
    await this.loadModuleContents(module, courseId, undefined, false, false, site.getId())
  }

  /**
   * Asks the site for the contents first, since a teacher may just have replaced them. Without an answer, `use`
   * gets the known ones and, if it fails with them, those of the last download.
   */
  async useContents<T>(
    module: CourseModule,
    courseId: number,
    use: (contents: ModuleContent[]) => Promise<T>,
  ): Promise<T> {
    const site = await this.#site()
    if (site.isAnswering()) {
      const reading = this.loadModuleContents(module, courseId, undefined, false, true)
      await site.unlessSilent(promiseWorks(reading))
    }
    await this.loadModuleContents(module, courseId)
    const { contents = [] } = module
    return use(contents).catch(async (failure) => {
      await this.loadModuleContents(module, courseId, undefined, true).catch(
        ignore('read the contents of the last download'),
      )
      const { contents: latest = [] } = module
      return isSameJson(latest, contents) ? Promise.reject(failure) : use(latest)
    })
  }

  async getModuleSectionId(moduleId: number, courseId?: number, siteId?: string): Promise<number> {
    if (!moduleId) return Promise.reject()
    try {
      return (await this.getModuleBasicInfo(moduleId, siteId)).section
    } catch (failure) {
      ignore('read the section of a module')(failure)
      if (!courseId) return Promise.reject()
      const sections = await this.getSections(courseId, false, true, {}, siteId)
      const section = sections.find(({ modules }) => modules?.some(({ id }) => id === moduleId))
      return section?.id ?? Promise.reject()
    }
  }

  /** Offline, the information may come from a course's contents, which say nothing about grades. */
  async getModuleBasicInfo(moduleId: number, siteId?: string): Promise<ModuleBasicInfo> {
    const isWanted = ({ id }: CourseModule) => id === Number(moduleId)
    return this.#readBasicInfo(moduleId, siteId).catch((failure) =>
      this.#findInContents(isWanted, failure, siteId),
    )
  }

  async getModuleBasicInfoByInstance(
    instanceId: number,
    moduleType: string,
    siteId?: string,
  ): Promise<ModuleBasicInfo> {
    const site = await this.#site(siteId)
    const isWanted = ({ instance, modname }: CourseModule) =>
      instance === Number(instanceId) && modname === moduleType
    return site
      .read(
        'core_course_get_course_module_by_instance',
        { instance: instanceId, module: moduleType },
        { cacheKey: cacheKeys.instance(instanceId, moduleType) },
      )
      .then(basicInfoOf)
      .catch((failure) => this.#findInContents(isWanted, failure, siteId))
  }

  /** How a module is graded; false if it is not. */
  async getModuleBasicGradeInfo(moduleId: number, siteId?: string): Promise<GradeInfo | false> {
    const module = await this.#readBasicInfo(moduleId, siteId)
    const info: GradeInfo = {
      advancedgrading: module.advancedgrading || false,
      grade: module.grade || false,
      gradecat: module.gradecat || false,
      gradepass: module.gradepass || false,
      outcomes: module.outcomes || false,
      scale: module.scale || false,
    }
    return info.grade || info.advancedgrading || info.outcomes ? info : false
  }

  async canGetModuleWithoutCourseId(siteId?: string): Promise<boolean> {
    return (await this.#site(siteId)).wsAvailable('core_course_get_course_module')
  }

  async canGetModuleByInstance(siteId?: string): Promise<boolean> {
    return (await this.#site(siteId)).wsAvailable('core_course_get_course_module_by_instance')
  }

  async getActivitiesCompletionStatus(
    courseId: number,
    userId?: number,
  ): Promise<CompletionStatuses> {
    const site = await this.#site()
    const userid = userId || site.getUserId()
    const { statuses } = await site.read(
      'core_completion_get_activities_completion_status',
      { courseid: courseId, userid },
      { cacheKey: cacheKeys.completion(courseId, userid) },
    )
    return Object.fromEntries(statuses.map((status) => [status.cmid, status]))
  }

  /** Has the course screens load again if a view, which was just reported, may have completed the module. */
  checkModuleCompletion(
    courseId: number,
    completion?: Pick<CompletionStatus, 'tracking' | 'state'>,
  ) {
    if (completion?.tracking !== automaticTracking || completion.state !== 0) return
    this.qx.$qxSite
      .noteChange('completion', 'timeline')
      .catch(ignore('tell of the completion'))
      .then(() => this.qx.$qxEvents.trigger(qxCoreEventCompletionModuleViewed, courseId))
  }

  async logView(courseId: number, sectionNumber?: number): Promise<void> {
    const { status } = await this.qx.$qxSite.write('core_course_view_course', {
      courseid: courseId,
      ...(sectionNumber !== undefined && { sectionnumber: sectionNumber }),
    })
    if (!status) return Promise.reject()
  }

  /** Invalidates a course's sections and the user's completion statuses. */
  async invalidateSections(courseId: number, userId?: number, siteId?: string): Promise<void> {
    const site = await this.#site(siteId)
    await Promise.all([
      site.invalidateWsCacheForKey(cacheKeys.sections(courseId)),
      site.invalidateWsCacheForKey(cacheKeys.completion(courseId, userId || site.getUserId())),
      // The configuration decides which sections the site home has.
      courseId === site.getSiteHomeId() && site.invalidateConfig(),
    ])
  }

  async invalidateModule(moduleId: number, siteId?: string): Promise<void> {
    await (await this.#site(siteId)).invalidateWsCacheForKey(cacheKeys.module(moduleId))
  }

  /** Invalidates the answer from which `loadListedContents` takes the contents of all modules of a course. */
  async invalidateListedContents(courseId: number): Promise<void> {
    await (await this.#site()).invalidateWsCacheForKey(cacheKeys.contents(courseId))
  }

  async invalidateModuleByInstance(
    instanceId: number,
    moduleType: string,
    siteId?: string,
  ): Promise<void> {
    const site = await this.#site(siteId)
    await site.invalidateWsCacheForKey(cacheKeys.instance(instanceId, moduleType))
  }

  getModuleIconSrc(moduleType: string): string {
    return `img/mod/${toKnownType(moduleType)}.svg`
  }

  translateModuleName(moduleType: string): string {
    const type = toKnownType(moduleType)
    const key = `qx.core.mod_${type}`
    const name = this.qx.$qxLang.instant(key)
    return name === key ? type : name
  }

  async #readBasicInfo(moduleId: number, siteId?: string): Promise<ModuleBasicInfo> {
    const site = await this.#site(siteId)
    const preSets = { cacheKey: cacheKeys.module(moduleId) }
    return basicInfoOf(
      await site.read('core_course_get_course_module', { cmid: moduleId }, preSets),
    )
  }

  /**
   * Offline, looks for a module in the cached contents of the user's courses, so that links between
   * downloaded activities open. Otherwise rejects with the given failure.
   */
  async #findInContents(
    isWanted: (module: CourseModule) => boolean,
    failure: unknown,
    siteId?: string,
  ): Promise<ModuleBasicInfo> {
    const site = await this.#site(siteId)
    if (this.qx.$qxApp.isOnline(site.getURL())) return Promise.reject(failure)
    const courses = await this.qx.$qxCourses
      .getUserCourses(true, site.getId())
      .catch(ignore("list the user's courses", () => []))
    for (const course of [...courses.map(({ id }) => id), site.getSiteHomeId()]) {
      const sections = await this.getSections(course, false, false, {}, site.getId()).catch(
        ignore('read the contents of a course', () => []),
      )
      for (const { id: section, modules = [] } of sections) {
        const module = modules.find(isWanted)
        if (module) return { ...module, course, section }
      }
    }
    return Promise.reject(failure)
  }

  #site(siteId?: string): Promise<Site> {
    return this.qx.$qxSitesManager.getSite(siteId)
  }
}

function sectionOptions(excludeModules: boolean, excludeContents: boolean) {
  return [
    { name: 'excludemodules', value: Number(excludeModules) },
    { name: 'excludecontents', value: Number(excludeContents) },
  ]
}

function isRecent({ contentstime = -Infinity }: CourseModule): boolean {
  return Math.abs(deviceTime() - contentstime) < contentsLifetime
}

function takeContents(module: CourseModule, found: CourseModule | undefined) {
  if (found) Object.assign(module, { contents: found.contents ?? [], contentstime: deviceTime() })
}

/** A copy that callers may add to, and that no screen makes reactive. */
function toModule(record: CourseModule): CourseModule {
  const module = markRaw({ ...record, contentstime: deviceTime() })
  if (hasContents(module.modname)) module.contents ??= []
  return module
}

async function basicInfoOf({ cm, warnings }: BasicInfoAnswer): Promise<ModuleBasicInfo> {
  return cm && !warnings?.length ? cm : Promise.reject(new Refusal(warnings?.[0]?.message ?? ''))
}

declare module '@/kernel/services' {
  interface Services {
    $qxCourse: Course
  }
}
