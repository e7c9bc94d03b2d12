import type { GradeInfo } from '@/core/components/course/course'
import type { GradeItem } from '@/core/components/grades/wire'
import { qxaModAssignAttemptReopenMethodManual, qxaModAssignUnlimitedAttempts } from './constants'
import type { WaitingGrade } from './sync/offline'
import type { AssignSettings, Feedback } from './wire'

/** An outcome that has a grade item. */
export interface Outcome {
  id: string
  name: string
  /** The gradebook's text. */
  selected: string
  /** These two only when it can be edited. */
  options?: string[]
  itemNumber?: number
}

/** What the grading form edits. */
export interface GradingForm {
  /** Points, or a position on the scale with 0 for none; '' when there are no points. */
  grade: number | ''
  addAttempt: boolean
  applyToAll: boolean
  /** Positions by grade item number. */
  outcomes: Record<number, number>
}

/** What the site says about one user's grade. */
export interface SiteGrade {
  info: GradeInfo
  items: GradeItem[]
  feedback?: Feedback
}

export function scaleItems(scale: string): string[] {
  return scale.split(',').map((item) => item.trim())
}

/** From 1; 0 for a text that is not on the scale. */
function scalePosition(scale: string, text: unknown): number {
  return scaleItems(scale).indexOf(String(text)) + 1
}

/** Only a text that is a number as a whole, with either decimal separator: not "85.00 %" or "B+". */
export function parsePoints(text: unknown): number | undefined {
  const digits = typeof text === 'string' ? text.trim().replace(',', '.') : ''
  return /^(\d+\.?\d*|\.\d+)$/.test(digits) ? Number(digits) : undefined
}

/** Whether the feedback has this grade; an empty text and -1 both mean none. */
export function hasGrade(feedback: Feedback | undefined, grade: number | ''): boolean {
  return (parsePoints(feedback?.grade?.grade) ?? -1) === (grade === '' ? -1 : grade)
}

export function canSaveGrades({ advancedgrading }: GradeInfo): boolean {
  const [first] = advancedgrading || []
  return (first?.method || 'simple') === 'simple'
}

export function allowsAnotherAttempt(
  { attemptreopenmethod, maxattempts }: AssignSettings,
  attemptNumber?: number,
): boolean {
  if (attemptreopenmethod !== qxaModAssignAttemptReopenMethodManual) return false
  return (
    attemptNumber === undefined ||
    maxattempts === qxaModAssignUnlimitedAttempts ||
    attemptNumber < maxattempts - 1
  )
}

const ownItemOf = (items: GradeItem[]) =>
  items.find(({ outcomeid, scaleid }) => !outcomeid && !scaleid)
/** A tie goes to the waiting grade, which is no conflict and so would give way without a warning. */
const isNewerThan = (waiting: WaitingGrade, item?: GradeItem) =>
  (item?.gradedategraded ?? 0) <= waiting.timemodified

/** The gradebook has display text, so the feedback's own number stands in where that is not plain. */
function readGrade({ info, items, feedback }: SiteGrade): number | undefined {
  const item = ownItemOf(items)
  if (item && info.scale) return scalePosition(info.scale, item.gradeformatted)
  return parsePoints(item?.gradeformatted) ?? parsePoints(feedback?.grade?.grade)
}

/** The form as it opens: the site's values, and over them those of a newer grade that waits. */
export function openGradingForm(
  assign: AssignSettings,
  site: SiteGrade,
  editsOutcomes: boolean,
  stored?: WaitingGrade,
) {
  const { info, items, feedback } = site
  const waiting = stored && (feedback?.gradeddate ?? 0) <= stored.timemodified ? stored : undefined
  const isWaiting = !!waiting && isNewerThan(waiting, ownItemOf(items))
  const grade = isWaiting ? waiting.grade : (readGrade(site) ?? '')
  const form: GradingForm = {
    grade: info.scale ? Math.max(0, Number(grade)) : grade,
    addAttempt: waiting?.addattempt ?? false,
    applyToAll: waiting?.applytoall ?? !!assign.teamsubmission,
    outcomes: {},
  }
  const outcomes = (info.outcomes || []).flatMap(({ id, name, scale }): Outcome[] => {
    const item = items.find(({ outcomeid }) => Number(outcomeid) === Number(id))
    if (!item) return []
    const outcome = { id, name, selected: String(item.gradeformatted ?? '') }
    const { itemnumber: itemNumber } = item
    if (!editsOutcomes || !scale || !itemNumber) return [outcome]
    const chosen = waiting && isNewerThan(waiting, item) ? waiting.outcomes[itemNumber] : undefined
    form.outcomes[itemNumber] = chosen ?? scalePosition(scale, outcome.selected)
    return [{ ...outcome, options: scaleItems(scale), itemNumber }]
  })
  return { form, outcomes, isWaiting }
}

/** The values of a waiting grade to send: what was changed in the gradebook since then is kept. */
export function withNewerGradebook(waiting: WaitingGrade, site: SiteGrade): WaitingGrade {
  const merged = { ...waiting, outcomes: { ...waiting.outcomes } }
  if (!isNewerThan(waiting, ownItemOf(site.items))) merged.grade = readGrade(site) ?? waiting.grade
  for (const item of site.items.filter((item) => !isNewerThan(waiting, item))) {
    const scale = (site.info.outcomes || []).find(
      ({ id }) => Number(id) === Number(item.outcomeid),
    )?.scale
    if (scale && item.itemnumber && item.itemnumber in merged.outcomes) {
      merged.outcomes[item.itemnumber] = scalePosition(scale, item.gradeformatted)
    }
  }
  return merged
}
