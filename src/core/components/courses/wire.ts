/** A file of a course's overview. */
export interface OverviewFile {
  filename: string
  filepath: string
  fileurl: string
  filesize: number
  timemodified: number
  mimetype?: string
}

/** A course as the site lists it. Which of the optional fields arrive depends on the function. */
export interface Course {
  id: number
  fullname: string
  summary?: string
  /** 0 when the course is hidden. */
  visible?: number
  /** The user's completion in percent; enrolled courses only. */
  progress?: number | string | null
  /** False or 0 when the course tracks no completion. */
  enablecompletion?: boolean | number
  categoryname?: string
  /** Seconds; 0 or absent when there is none. */
  startdate?: number
  enddate?: number
  /** The teachers. */
  contacts?: { id: number; fullname: string }[]
  overviewfiles?: OverviewFile[]
  /** Such as "self" and "guest". */
  enrollmentmethods?: string[]
  sortorder?: number
  /** False or 0 when the course hides grades from its students. */
  showgrades?: boolean | number | string
}

export interface Category {
  id: number
  name: string
  description?: string
  /** 0 at the top level. */
  parent: number
  depth: number
  sortorder: number
  coursecount: number
}

export interface EnrolmentMethod {
  /** The id of the enrolment instance. */
  id: number
  type: string
  name: string
  /** True while the instance is active; some sites send the reason as text when it is not. */
  status: boolean | string
}

export interface GuestAccess {
  /** False when guest access is closed. */
  status: boolean
  passwordrequired: boolean
}

export interface SearchPage {
  total: number
  courses: Course[]
}

export interface OptionsAnswer {
  courses: { id: number; options: { name: string; available: boolean }[] }[]
}

declare module '@/core/sites/wire' {
  interface Answers {
    core_enrol_get_users_courses: Course[]
    core_course_get_courses: Course[]
    core_course_get_courses_by_field: { courses: Course[] }
    core_course_get_categories: Category[]
    core_course_search_courses: SearchPage
    core_course_get_user_navigation_options: OptionsAnswer
    core_course_get_user_administration_options: OptionsAnswer
    core_enrol_get_course_enrolment_methods: EnrolmentMethod[]
    enrol_guest_get_instance_info: { instanceinfo: GuestAccess }
    enrol_self_enrol_user: {
      status: boolean
      warnings?: { warningcode: string | number; message: string }[]
    }
  }
}
