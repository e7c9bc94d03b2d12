import type { GradeInfo } from '@/core/components/course/course'
import type { GradeItem } from '@/core/components/grades/wire'
import { wordsOf } from '@/core/text/markup'
import { toPlainNumber, unrounded } from '@/core/util/numbers'
import {
  qxaModAssignAttemptReopenMethodManual,
  qxaModAssignGradingStatusNotGraded,
  qxaModAssignUnlimitedAttempts,
} from './constants'
import { commentsField } from './feedback/comments'
import { getSubmissionPluginText, type EditorData } from './plugins/plugins'
import type { GradeBase, GradingValues, SentGrade, WaitingGrade } from './sync/offline'
import type { AssignSettings, Feedback } from './wire'

/** A learning outcome that is rated in the gradebook, beside the grade. */
export interface Outcome {
  id: string
  name: string
  /** The gradebook's text. */
  selected: string
  /** This and `itemNumber` only when the outcome can be edited. */
  options?: string[]
  itemNumber?: number
}

/** What the grading form edits. */
export interface GradingForm {
  /** Points, or a position on the scale with 0 for none; '' when there are no points. */
  grade: number | ''
  addAttempt: boolean
  applyToAll: boolean
  /** Positions by grade item number. An outcome that is absent keeps its value on the site. */
  outcomes: Record<number, number>
}

/** What the site says about one user's grade. */
export interface SiteGrade {
  info: GradeInfo
  items: GradeItem[]
  /** Of the latest attempt. */
  feedback?: Feedback
  /** Of the latest attempt, from 0. */
  attemptnumber?: number
  /** When the latest attempt was submitted. */
  submittedat?: number
  gradingstatus?: string
  team?: number
  /** The grades that this device has sent lately, for the user alone or for the whole team. */
  sent?: SentGrade[]
}

/** Whether a grade with this time was given after the form of the waiting grade was opened. */
const isNewerThan = ({ onlinetimemodified = Infinity }: WaitingGrade, time?: number | null) =>
  (time ?? 0) > onlinetimemodified

export function scaleItems(scale: string): string[] {
  return scale.split(',').map((item) => item.trim())
}

/** A grade's position on the scale, from 1; 0 without one; undefined for a text such as "Good (75.00 %)". */
function scalePosition(scale: string, text: unknown): number | undefined {
  const shown = String(text ?? '').trim()
  if (!shown || shown === '-') return 0
  return scaleItems(scale).indexOf(shown) + 1 || undefined
}

/** The number in a grade's text. Undefined if there is anything else in it, as in "85.00 %" or "B+". */
export function parsePoints(text: unknown): number | undefined {
  const digits = typeof text === 'string' ? toPlainNumber(text) : ''
  return /^(\d+\.?\d*|\.\d+)$/.test(digits) ? Number(digits) : undefined
}

/** When the grade was given, in seconds by the site's clock; 0 without one. */
export function gradedAt(feedback?: Feedback): number {
  return feedback?.gradeddate || feedback?.grade?.timemodified || 0
}

/** The times of the site's grades, which later show whether somebody has graded since. */
function timesOf({ feedback, items }: Omit<SiteGrade, 'info'>) {
  const onlinegradedat = gradedAt(feedback)
  const times = items.map(({ gradedategraded }) => gradedategraded ?? 0)
  return { onlinegradedat, onlinetimemodified: Math.max(onlinegradedat, ...times) }
}

/** What the device remembers of a grade that it sends, to recognise it on the site. */
export function toSentGrade(values: GradingValues, grader: number): SentGrade {
  const { grade, plugindata, addattempt, attemptnumber } = values
  const editor = plugindata[commentsField] as EditorData | undefined
  const reopens = addattempt ? attemptnumber : undefined
  return { grader, grade, comment: editor?.text, reopens }
}

/** Whether the site's grade is the one that this device has sent. */
export function isOnSite({ grader, grade, comment }: SentGrade, feedback?: Feedback): boolean {
  const { grade: given, plugins = [] } = feedback ?? {}
  // An empty text and -1 both mean no grade.
  const isSameGrade = (parsePoints(given?.grade) ?? -1) === (grade === '' ? -1 : grade)
  if (given?.grader !== grader || !isSameGrade) return false
  const shown = plugins.find(({ type }) => type === 'comments') ?? { type: 'comments' }
  return comment === undefined || wordsOf(comment) === wordsOf(getSubmissionPluginText(shown))
}

/** Whether the assignment has been graded since the form of the waiting grade was opened. */
export function isGradedSince(
  { onlinetimemodified = Infinity, onlinegradedat = onlinetimemodified }: GradeBase,
  feedback?: Feedback,
): boolean {
  return gradedAt(feedback) > onlinegradedat
}

/** Whether the student has got another attempt since the one that the waiting grade is for. */
function hasNewAttempt(
  waiting: WaitingGrade,
  { attemptnumber = 0 }: Pick<SiteGrade, 'attemptnumber'>,
): boolean {
  return attemptnumber > Math.max(0, waiting.attemptnumber)
}

/**
 * Whether the student has replaced the submission that the grader has read, or has changed teams: the grade
 * would be for unread work, or go to the wrong team.
 */
export function isReplacedSince(
  waiting: WaitingGrade,
  site: Pick<SiteGrade, 'attemptnumber' | 'submittedat' | 'team'>,
): boolean {
  const { submittedat = Infinity, applytoall, team } = waiting
  if (applytoall && site.team !== undefined && site.team !== team) return true
  return !hasNewAttempt(waiting, site) && (site.submittedat ?? 0) > submittedat
}

/** Whether a grade from this device has given the student the new attempt: then that grade has arrived. */
export function hasReopened(
  waiting: WaitingGrade,
  site: Pick<SiteGrade, 'attemptnumber' | 'sent'>,
): boolean {
  const isReason = ({ reopens }: SentGrade) => reopens === waiting.attemptnumber
  return hasNewAttempt(waiting, site) && !!site.sent?.some(isReason)
}

/**
 * Compares a waiting grade with the site's, and returns it as it can be sent, or nothing when somebody else
 * has graded since its form was opened. A newer grade from this device is no conflict: its times are taken
 * over, as if the grader had seen it in the form.
 */
export function reconcile(
  waiting: WaitingGrade,
  site: Omit<SiteGrade, 'info'>,
): WaitingGrade | undefined {
  // If the student has got another attempt already, asks for none: the site would add one more.
  const due = hasNewAttempt(waiting, site) ? { ...waiting, addattempt: false } : waiting
  const isReason = hasReopened(waiting, site)
  if (!isReason && !isGradedSince(waiting, site.feedback)) return due
  const isOwn = isReason || site.sent?.some((sent) => isOnSite(sent, site.feedback))
  return isOwn ? { ...due, ...timesOf(site) } : undefined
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

const givenPoints = (feedback?: Feedback) => parsePoints(feedback?.grade?.grade)

/**
 * A grade that somebody has given in the gradebook itself. Nothing while the gradebook only repeats the
 * assignment's own grade, such as after its release, or has a text from which no number can be read.
 */
function readOverride({ info, items, feedback }: SiteGrade): number | undefined {
  const text = ownItemOf(items)?.gradeformatted
  const given = givenPoints(feedback)
  const shown = info.scale
    ? scalePosition(info.scale, text) || undefined
    : unrounded(text, parsePoints(text), given)
  return shown === given ? undefined : shown
}

/** The gradebook's grade, or the assignment's if newer: a marking workflow releases that only later. */
function readGrade(site: SiteGrade): number | undefined {
  const { gradedategraded } = ownItemOf(site.items) ?? {}
  const isOlder = gradedategraded && gradedategraded < gradedAt(site.feedback)
  return (isOlder ? undefined : readOverride(site)) ?? givenPoints(site.feedback)
}

function readNewerOverride(waiting: WaitingGrade, site: SiteGrade): number | undefined {
  return isNewerThan(waiting, ownItemOf(site.items)?.gradedategraded)
    ? readOverride(site)
    : undefined
}

/** Whether the form shows the grade of earlier work: the submission was handed in later, or is ungraded. */
function isForEarlierWork({ grade }: GradingForm, site: SiteGrade): boolean {
  if (grade === (site.info.scale ? 0 : '')) return false
  const isUngraded = site.gradingstatus === qxaModAssignGradingStatusNotGraded
  return (site.submittedat ?? 0) > (isUngraded ? 0 : timesOf(site).onlinetimemodified)
}

/**
 * Whether a teammate has a grade that the form's grade must not replace: one for the team's latest work, or
 * one that differs. A waiting grade may replace one that differs, since it was given to the whole team.
 */
export function hasOwnGrade(
  site: SiteGrade,
  { form, isWaiting, submittedat }: { form: GradingForm; isWaiting: boolean; submittedat: number },
): boolean {
  const shown = readGrade(site)
  if (shown === undefined) return false
  return gradedAt(site.feedback) >= submittedat || (!isWaiting && shown !== form.grade)
}

/**
 * The form as it opens: the site's values, and over them those of a grade that waits. If the grade `isDue`,
 * "Done" sends it for the submission on the screen even without a change.
 */
export function openGradingForm(
  assign: AssignSettings,
  site: SiteGrade,
  editsOutcomes: boolean,
  stored?: WaitingGrade,
) {
  const { info, items } = site
  const waiting = stored && !hasNewAttempt(stored, site) ? reconcile(stored, site) : undefined
  const newer = waiting && readNewerOverride(waiting, site)
  const isWaiting = !!waiting && newer === undefined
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
    const isChosen = waiting && !isNewerThan(waiting, item.gradedategraded)
    const chosen = isChosen ? waiting.outcomes[itemNumber] : undefined
    const position = chosen ?? scalePosition(scale, outcome.selected)
    if (position !== undefined) form.outcomes[itemNumber] = position
    return [{ ...outcome, options: scaleItems(scale), itemNumber }]
  })
  const isDue = waiting ? isReplacedSince(waiting, site) : isForEarlierWork(form, site)
  return { form, outcomes, isWaiting, isDue, ...timesOf(site) }
}

/** The waiting grade to send, but with what was changed in the gradebook since its form was opened. */
export function withNewerGradebook(waiting: WaitingGrade, site: SiteGrade): WaitingGrade {
  const merged = { ...waiting, outcomes: { ...waiting.outcomes } }
  const newer = site.items.filter((item) => isNewerThan(waiting, item.gradedategraded))
  merged.grade = readNewerOverride(waiting, site) ?? waiting.grade
  for (const item of newer) {
    const scale = (site.info.outcomes || []).find(
      ({ id }) => Number(id) === Number(item.outcomeid),
    )?.scale
    if (!scale || !item.itemnumber || !(item.itemnumber in merged.outcomes)) continue
    const position = scalePosition(scale, item.gradeformatted)
    if (position === undefined) delete merged.outcomes[item.itemnumber]
    else merged.outcomes[item.itemnumber] = position
  }
  return merged
}
