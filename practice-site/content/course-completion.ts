import { chemistryId, writingId } from './catalogue.ts'
import { biologyId } from './courses.ts'

export type CompletionCriterion =
  /** The learner says so. */
  | { kind: 'self'; completed: Record<number, number> }
  | { kind: 'activity'; cmid: number }
  /** At least `points` in an item of the gradebook. */
  | { kind: 'grade'; itemid: number; points: number }

/** When a course counts as completed. A course without a rule does not track completion. */
export interface CompletionRule {
  courseid: number
  needs: 'all' | 'any'
  criteria: CompletionCriterion[]
}

declare module '../state.ts' {
  interface SiteState {
    completionRules: CompletionRule[]
  }
}

export const makeCompletionRules = (): CompletionRule[] => [
  {
    courseid: biologyId,
    needs: 'all',
    criteria: [
      { kind: 'activity', cmid: 111 },
      { kind: 'activity', cmid: 113 },
      { kind: 'activity', cmid: 115 },
      { kind: 'grade', itemid: 9001, points: 14 },
      { kind: 'grade', itemid: 9003, points: 20 },
      { kind: 'self', completed: {} },
    ],
  },
  {
    courseid: writingId,
    needs: 'all',
    criteria: [
      { kind: 'grade', itemid: 9021, points: 25 },
      { kind: 'self', completed: {} },
    ],
  },
  {
    courseid: chemistryId,
    needs: 'any',
    criteria: [
      { kind: 'grade', itemid: 9022, points: 60 },
      { kind: 'self', completed: {} },
    ],
  },
]
