import type { UserSummary } from '@/core/components/user/wire'

export interface CompetencyName {
  id: number
  shortname: string
  idnumber: string
}

export interface Competency extends CompetencyName {
  description?: string
}

/** Where a competency stands in its framework. */
export interface CompetencyPath {
  framework: { name: string }
  /** Outermost first. */
  ancestors: { id: number; name: string }[]
}

/** How a user is rated in a competency. */
export interface Rating {
  /** Null while unrated. */
  proficiency: boolean | null
  gradename: string
  /** The review status; only in a plan. */
  status?: number
}

export interface LinkedActivity {
  name: string
  url: string
  iconurl?: string
}

export interface Plan {
  id: number
  name: string
  userid: number
  status: number
  /** Seconds; 0 for none. */
  duedate?: number
  template?: { shortname: string }
}

export interface Proficiency {
  competencycount: number
  proficientcompetencycount: number
  proficientcompetencypercentage: number
  proficientcompetencypercentageformatted: string
}

export interface PlanPage extends Proficiency {
  plan: Plan
  competencies: { competency: Competency; usercompetency?: Rating }[]
}

export interface CoursePage {
  courseid: number
  canmanagecoursecompetencies: boolean
  settings: { pushratingstouserplans: boolean }
  statistics: Proficiency & { leastproficientcount: number; leastproficient: CompetencyName[] }
  competencies: {
    competency: Competency
    comppath: CompetencyPath
    coursemodules: LinkedActivity[]
    /** The rating of the signed-in user. */
    usercompetencycourse?: Rating
  }[]
}

export interface CompetencySummary {
  competency: Competency
  comppath: CompetencyPath
  hasrelatedcompetencies: boolean
  relatedcompetencies: CompetencyName[]
}

/** Something that led to a rating. */
export interface Evidence {
  /** The last part of the description's language key; `desca` fills its placeholder. */
  descidentifier?: string
  desca?: string | null
  /** Absent when the site itself recorded the evidence. */
  actionuser?: { fullname: string; profileurl: string; profileimageurlsmall?: string }
  timemodified: number
  gradename: string
  note?: string | null
}

export interface UserCompetencyPage {
  usercompetencysummary: {
    user: UserSummary
    competency: CompetencySummary
    /** The user's rating, when it is read from a plan. */
    usercompetency?: Rating
    /** The user's rating, when it is read from a course. */
    usercompetencycourse?: Rating
    evidence: Evidence[]
  }
  /** Only when it is read from a plan. */
  plan?: Plan
  /** Only when it is read from a course. */
  coursemodules?: LinkedActivity[]
}

declare module '@/core/sites/wire' {
  interface Answers {
    tool_lp_data_for_plans_page: { plans: Plan[] }
    tool_lp_data_for_plan_page: PlanPage
    tool_lp_data_for_user_competency_summary_in_plan: UserCompetencyPage
    tool_lp_data_for_user_competency_summary_in_course: UserCompetencyPage
    tool_lp_data_for_user_competency_summary: { competency: CompetencySummary }
    tool_lp_data_for_course_competencies_page: CoursePage
  }
}
