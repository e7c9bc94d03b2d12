/** One of the conditions for completing a course, with a user's progress on it. */
export interface Criterion {
  /** 1 is self-completion. */
  type: number
  /** The name of the criterion's group, such as "Activity completion". */
  title: string
  /** Whether the criterion is met, in words. */
  status: string
  complete: boolean
  /** Seconds. */
  timecompleted?: number | null
  details: { criteria: string; requirement: string; status: string }
}

export interface CompletionStatus {
  completed: boolean
  /** 1: all criteria are required; 2: any one is enough. */
  aggregation: number
  completions: Criterion[]
}

declare module '@/core/sites/wire' {
  interface Answers {
    core_completion_get_course_completion_status: { completionstatus: CompletionStatus }
    core_completion_mark_course_self_completed: { status: boolean }
  }
}
