import { schoolOutline } from 'ionicons/icons'

/** Stands for a course wherever one is shown. */
export const courseIcon = schoolOutline

/** The component under which the course preview downloads overview files. */
export const qxCoursesSearchComponent = 'qxCoursesSearch'
export const qxCoursesSearchPerPage = 20
export const qxCoursesEnrolInvalidKey = 'qxCoursesEnrolInvalidKey'
export const qxCoursesAccessMethods = { guest: 'guest', default: 'default' } as const
export const qxaMyCoursesSideMenuPriority = 1100

export const myCoursesFeature = '$qxSideMenuDelegate_qxCourses'
export const searchFeature = '$qxCoursesDelegate_search'

export const qxCoursesEventMyCoursesUpdated = 'my_courses_updated'
export const qxCoursesEventMyCoursesRefreshed = 'my_courses_refreshed'
export const qxCoursesEventCourseOptionsInvalidated = 'course_options_invalidated'

declare module '@/core/events' {
  interface EventMap {
    /** The user's course list changed in the site of this id. */
    [qxCoursesEventMyCoursesUpdated]: string
    /** The course options are about to be reloaded: handlers drop what they cached per course. */
    [qxCoursesEventMyCoursesRefreshed]: void
    [qxCoursesEventCourseOptionsInvalidated]: void
  }
}
