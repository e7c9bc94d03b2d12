/** The user's total in one course. */
export interface CourseGrade {
  courseid: number
  /** As the site words it. */
  grade: string
}

declare module '@/core/sites/wire' {
  interface Answers {
    gradereport_overview_get_course_grades: { grades: CourseGrade[] }
  }
}
