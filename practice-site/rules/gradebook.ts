import { now } from '../content/dates.ts'
import type { Grade } from '../content/grades.ts'
import type { Course, CourseModule, SiteState } from '../state.ts'

/** A column of a course's gradebook. */
export interface GradeItem {
  id: number
  name: string
  max: number
  categoryid?: number
  /** Absent for what is graded by hand. */
  module?: CourseModule
}

export function gradeItemsOf(state: SiteState, course: Course): GradeItem[] {
  const activities = state.modules.flatMap((module) => {
    const { id, name, maxgrade: max, section } = module
    if (module.course !== course.id || module.isHidden || !max || max < 0) return []
    const category = state.gradeCategories.find(({ sections }) => sections.includes(section))
    return [{ id, name, max, categoryid: category?.id, module }]
  })
  return [...activities, ...state.manualItems.filter(({ courseid }) => courseid === course.id)]
}

/** An activity's item has the id of its course module. */
export function gradeOf({ grades }: SiteState, itemid: number, userid: number): Grade | undefined {
  return grades[itemid]?.[userid]
}

/** How an activity writes into the gradebook; `grade` counts out of its module's `maxgrade`. */
export function setGrade(
  { grades }: SiteState,
  cmid: number,
  userid: number,
  given: Omit<Grade, 'time'> & Partial<Grade>,
) {
  grades[cmid] ??= {}
  grades[cmid][userid] = { time: now(), ...given }
}

/** The points that a user has in some items, out of those that were graded so far. */
export function sumOf(state: SiteState, items: GradeItem[], userid: number) {
  const graded = items.flatMap(({ id, max }) => {
    const grade = gradeOf(state, id, userid)?.grade ?? null
    return grade === null ? [] : [{ grade, max }]
  })
  const add = (part: 'grade' | 'max') => graded.reduce((sum, one) => sum + one[part], 0)
  return graded.length ? { grade: add('grade'), max: add('max') } : undefined
}

export function formatGrade(grade: number | null | undefined): string {
  return grade?.toFixed(2) ?? '-'
}

/** The item at a position of a scale, counted from 1. */
export function scaleItem(scale: string, position: number | null | undefined): string {
  return scale.split(',')[(position ?? 0) - 1]?.trim() ?? '-'
}
