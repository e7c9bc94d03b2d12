import type {} from '../../../core/sites/wire.ts'

/** Between choices, between two bounds, and between the selected positions of one answer. */
export const FEEDBACK_LINE_SEP = '|'
/** Between a multiple choice's subtype letter and its choices. */
export const FEEDBACK_MULTICHOICE_TYPE_SEP = '>>>>>'
/** Between the choices and a layout hint, which is never shown. */
export const FEEDBACK_MULTICHOICE_ADJUST_SEP = '<<<<<'
/** In an item's `options`: hides the choice "Not selected". */
export const FEEDBACK_MULTICHOICE_HIDENOSELECT = 'h'
/** Between the weight and the label of a rated choice. */
export const FEEDBACK_MULTICHOICERATED_VALUE_SEP = '####'

/** What an "info" item records; its `presentation` is one of these. */
export const MODE_RESPONSETIME = 1
export const MODE_COURSE = 2
export const MODE_CATEGORY = 3

/** The answer to a response time item, which the site replaces by its own time. */
export const currentTimestamp = '__CURRENT__TIMESTAMP__'
export const tooFewResponses = 'insufficientresponsesforthisgroup'

interface TextFile {
  filename: string
  fileurl: string
  filesize?: number
  timemodified?: number
}

/** All times in this file are seconds. */
export interface FeedbackRecord {
  id: number
  coursemodule: number
  name: string
  intro?: string
  introfiles?: TextFile[]
  /** 0 when not set. */
  timeopen?: number
  timeclose?: number
  page_after_submit?: string
  pageaftersubmitfiles?: TextFile[]
  multiple_submit?: number | boolean
}

export interface FeedbackAccess {
  canviewanalysis: boolean
  cancomplete: boolean
  cansubmit: boolean
  canedititems: boolean
  canviewreports: boolean
  isempty: boolean
  isopen: boolean
  isanonymous: boolean
}

export interface FeedbackItem {
  id: number
  /** label, info, numeric, textfield, textarea, multichoice, multichoicerated, pagebreak or captcha. */
  typ: string
  name: string
  label?: string
  itemnumber?: number | null
  /** The type's settings, joined by the separators above; of a label, its HTML. */
  presentation: string
  options?: string
  otherdata?: string | null
  itemfiles?: TextFile[]
  hasvalue: number | boolean
  required: number | boolean
  /** The item whose answer decides whether this one is shown; 0 for none. */
  dependitem: number
  dependvalue: string
}

export interface ItemPage<Item = FeedbackItem> {
  items: Item[]
  hasprevpage: boolean
  hasnextpage: boolean
}

/** An answer that the site has saved, but that is not submitted yet. */
export interface CurrentValue {
  item: number
  value: string
}

export interface PageResult {
  /** If this is the page that was sent, the user has to stay on it. */
  jumpto: number
  completed: boolean
  completionpagecontents?: string
  siteaftersubmit?: string
}

export interface Analysis {
  completedcount: number
  itemscount: number
  /** `data` has the answers; for info items and multiple choices its entries are JSON. */
  itemsdata?: { item: FeedbackItem; data?: string[] }[]
  warnings?: { warningcode: string; message: string }[]
}

/** A submitted response. An anonymous one has a `number` in place of a user. */
export interface Attempt {
  id: number
  userid?: number
  courseid?: number
  fullname?: string
  number?: number
  timemodified?: number
  /** `id` is the item's. */
  responses: { id: number; printval: string }[]
}

export interface ResponsesPage {
  attempts: Attempt[]
  totalattempts: number
  anonattempts: Attempt[]
  totalanonattempts: number
}

export interface NonRespondentsPage {
  users: { userid: number; courseid: number; fullname: string; started: boolean }[]
  total: number
}

declare module '../../../core/sites/wire.ts' {
  interface Answers {
    mod_feedback_get_feedbacks_by_courses: { feedbacks: FeedbackRecord[] }
    mod_feedback_get_feedback_access_information: FeedbackAccess
    mod_feedback_get_analysis: Analysis
    mod_feedback_launch_feedback: { gopage: number }
    mod_feedback_get_items: { items: FeedbackItem[] }
    mod_feedback_get_page_items: ItemPage
    mod_feedback_get_unfinished_responses: { responses: CurrentValue[] }
    mod_feedback_get_responses_analysis: ResponsesPage
    mod_feedback_get_non_respondents: NonRespondentsPage
    mod_feedback_get_current_completed_tmp: {
      feedback?: { timemodified?: number }
      warnings?: unknown[]
    }
    mod_feedback_get_last_completed: { completed: { timemodified?: number } }
    mod_feedback_process_page: PageResult
    mod_feedback_view_feedback: { status: boolean }
  }
}
