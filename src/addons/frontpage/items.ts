/*
 * Finds out which of the named site home items have something to show, and gathers what is needed
 * to show them. `readItems` starts the checks for all names together. News ends in a course module
 * with a controller, the other items in an entry of the `links` table. Undefined stands for
 * nothing to show and is dropped at the end.
 */
import { folderOutline, searchOutline } from 'ionicons/icons'
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { CourseModule } from '@/core/components/course/types'
import { courseIcon } from '@/core/components/courses/constants'
import type { FrontpageItem } from './layout'

export interface ItemLink {
  /** A language key. */
  title: string
  icon: string
  state: string
}

/**
 * News carries `module`, the other items carry `link`.
 */
export type ShownItem = { name: FrontpageItem; link?: ItemLink; module?: CourseModule }

type LinkItem = ItemLink & { isShown(courses: Services['$qxCourses']): boolean | Promise<boolean> }

/**
 * News has no link and is left out of the key type. Any other name added to `FrontpageItem` must
 * get an entry here, or the types no longer fit.
 */
const links: Record<Exclude<FrontpageItem, 'news'>, LinkItem> = {
  categories: {
    title: 'qx.courses.categories',
    icon: folderOutline,
    state: 'site.qx_coursescategories',
    isShown: (courses) =>
      courses.isGetCategoriesAvailable() && courses.isGetCoursesByFieldAvailable(),
  },
  'enrolled-course-list': {
    title: 'qx.courses.mycourses',
    icon: courseIcon,
    state: 'site.qx_courses',
    // The switch is read first, so no courses are requested where their screen is disabled.
    isShown: async (courses) =>
      !courses.isMyCoursesDisabledInSite() && (await courses.getUserCourses()).length > 0,
  },
  'all-course-list': {
    title: 'qx.courses.availablecourses',
    icon: courseIcon,
    state: 'site.qx_availablecourses',
    isShown: (courses) => courses.isGetCoursesByFieldAvailable(),
  },
  'course-search': {
    title: 'qx.courses.searchcourses',
    icon: searchOutline,
    state: 'site.qx_searchcourses',
    isShown: (courses) => courses.isSearchOffered(),
  },
}

/** The items that have something to show, in the given order. One that fails is left out. */
export async function readItems(qx: Services, names: FrontpageItem[]): Promise<ShownItem[]> {
  // Each item catches its own failure, as a single rejection would otherwise reject the whole
  // `Promise.all`. The results keep the order of `names`, whichever check ends first.
  const items = await Promise.all(
    names.map((name) => readItem(qx, name).catch(ignore(`read the site home item ${name}`))),
  )
  return items.filter((item) => item !== undefined)
}

async function readItem(qx: Services, name: FrontpageItem): Promise<ShownItem | undefined> {
  if (name === 'news') {
    const module = await readNewsForum(qx)
    return module && { name, module }
  }
  return (await links[name].isShown(qx.$qxCourses)) ? { name, link: links[name] } : undefined
}

async function readNewsForum(qx: Services): Promise<CourseModule | undefined> {
  const site = await qx.$qxSitesManager.getSite()
  // A missing setting becomes NaN, and "0" or an empty one becomes 0. In these cases no forum is
  // read.
  if (!Number(site.getStoredConfig('newsitems'))) return undefined
  const homeId = site.getSiteHomeId()
  // Without the forum add-on there is no list to search, and so no news.
  const forums = await qx.$qxAddonManager.get('$qxaModForum')?.getCourseForums(homeId)
  const news = forums?.find(({ type }) => type === 'news')
  if (!news) return undefined
  const info = await qx.$qxCourse.getModuleBasicInfo(news.cmid)
  // A copy, so that `_controller` is not written into the object that the course service handed
  // out. The controller is given this same copy, which must therefore exist before it.
  const module: CourseModule = { ...info }
  const { $qxCourseDelegate: rows } = qx
  module._controller = rows.getContentHandlerControllerFor(
    info.modname,
    module,
    homeId,
    info.section,
  )
  return module
}
