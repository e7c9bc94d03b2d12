import type { Services } from '@/kernel/services'
import type { CourseGrade } from './wire'

const overviewFunction = 'gradereport_overview_get_course_grades'
const cacheKey = 'qxaGrades:coursesgrades'

export interface NamedCourseGrade extends CourseGrade {
  /** Absent for a course that the user is not enrolled in. */
  coursefullname?: string
}

/** The user's grades in all their courses. */
export class CoursesGrades {
  constructor(private readonly qx: Services) {}

  /** Whether the user can see the overview: only if it is also the "my grades" page of the site itself. */
  async isPluginEnabled(siteId?: string): Promise<boolean> {
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    const myGradesUrl = site.getStoredConfig('mygradesurl') ?? ''
    return site.wsAvailable(overviewFunction) && myGradesUrl.includes('/grade/report/overview/')
  }

  async getGrades(siteId?: string): Promise<CourseGrade[]> {
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    return (await site.read(overviewFunction, {}, { cacheKey })).grades
  }

  async getGradesCourseData(grades: CourseGrade[]): Promise<NamedCourseGrade[]> {
    const courses = await this.qx.$qxCourses.getUserCourses(true)
    const names = new Map(courses.map(({ id, fullname }) => [id, fullname]))
    return grades.map((grade) => ({ ...grade, coursefullname: names.get(grade.courseid) }))
  }

  async invalidateCoursesGradesData(siteId?: string): Promise<void> {
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    await site.invalidateWsCacheForKey(cacheKey)
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaCoursesGrades: CoursesGrades
  }
}
