import type {} from '../../../core/sites/wire.ts'

export interface LessonFile {
  filename: string
  fileurl: string
  filesize?: number
  timemodified?: number
}

/** Without its password a protected lesson comes without most settings, and always without `ongoing`. */
export interface LessonRecord {
  id: number
  coursemodule: number
  name: string
  intro?: string
  introfiles?: LessonFile[]
  allowofflineattempts?: boolean
  /** Seconds; 0 for none. */
  timelimit?: number
  progressbar?: boolean
  /** Whether the score so far is shown. */
  ongoing?: boolean
  /** Whether answers carry scores. Otherwise an answer is correct when it jumps forward. */
  custom?: boolean
  /** Whether answers without a response get a default one. */
  feedback?: boolean
  /** Whether a wrongly answered question may be tried again. */
  review?: boolean
  retake?: boolean
  /** Per question; 0 for no limit. */
  maxattempts?: number
  minquestions?: number
  /** Whether students may review a finished retake. */
  modattempts?: boolean
  grade?: number
  slideshow?: boolean
  mediawidth?: number | string
  mediaheight?: number | string
  mediafiles?: LessonFile[]
  timemodified?: number
}

export interface AccessInformation {
  canmanage: boolean
  canviewreports: boolean
  reviewmode: boolean
  /** The number of finished retakes, and so the number of the current one: retakes count from 0. */
  attemptscount: number
  firstpageid: number
  lastpageseen?: number
  leftduringtimedsession?: boolean
  preventaccessreasons?: { reason: string; message: string }[]
}

export interface Page {
  id: number
  type: number
  qtype: number
  /** Multiple choice: several answers. Short answer: regular expressions. */
  qoption?: number
  /** 0 after the last page. */
  nextpageid: number
  title: string
  contents: string
  display?: number
  displayinmenublock?: boolean
  timecreated?: number
  timemodified?: number
}

export interface PageEntry {
  page: Page
  jumps?: number[]
  filessizetotal?: number
}

export interface PageAnswer {
  id: number
  jumpto?: number
  answer?: string | null
  response?: string | null
  score?: number
  answerfiles?: LessonFile[]
  responsefiles?: LessonFile[]
}

export interface Message {
  message: string
}

export interface Figures {
  reviewmode?: boolean
  progress?: number
  ongoingscore?: string
}

export interface PageData extends Figures {
  /** Missing when the page leads straight to the end of the lesson. */
  page?: Page
  answers?: PageAnswer[]
  /** The page as the site renders it, with its forms. */
  pagecontent?: string
  contentfiles?: LessonFile[]
  displaymenu?: boolean
  newpageid?: number
  messages?: Message[]
}

export interface PossibleJump {
  pageid: number
  jumpto: number
  calculatedjump: number
}

export interface ProcessResult extends Figures {
  newpageid: number
  feedback?: string
  noanswer?: boolean
  correctanswer?: boolean
  isessayquestion?: boolean
  /** With either of these two the lesson goes on without a feedback screen. */
  nodefaultresponse?: boolean
  inmediatejump?: boolean
  attemptsremaining?: number
  maxattemptsreached?: boolean
  displaymenu?: boolean
  messages?: Message[]
  warnings?: unknown[]
}

export interface QuestionAttempt {
  pageid: number
  answerid: number
  correct: number | boolean
  timeseen: number
  useranswer?: unknown
}

export interface PageView {
  pageid: number
  timeseen: number
}

export interface Timer {
  starttime: number
  lessontime?: number
  timemodifiedoffline?: number
  completed?: number
}

export interface EndEntry {
  name: string
  value: unknown
  message: string
}

export interface RetakeSummary {
  try: number
  grade?: number | null
  end?: number | boolean
  timestart?: number
  timeend?: number
}

export interface Student {
  id: number
  fullname: string
  bestgrade: number
  attempts?: RetakeSummary[]
}

export interface RetakesOverview {
  lessonscored: boolean
  numofattempts: number
  avescore: number | null
  highscore: number | null
  lowscore: number | null
  /** The total of all retakes, despite its name. */
  avetime: number | null
  hightime: number | null
  lowtime: number | null
  students?: Student[]
}

export interface AnswerPage {
  /** The type's name, in the site's language. */
  qtype: string
  title: string
  contents: string
  grayout?: number | boolean
  /** Each answer is the HTML of its cell and a remark on it. */
  answerdata?: { answers?: string[][]; response?: string; score?: string | number }
}

export interface UserRetake {
  completed?: number
  userstats?: {
    grade: number
    completed: number
    timetotake: number
    gradeinfo?: { earned: number; total: number }
  }
  answerpages: AnswerPage[]
}

declare module '../../../core/sites/wire.ts' {
  interface Answers {
    mod_lesson_get_lessons_by_courses: { lessons: LessonRecord[] }
    mod_lesson_get_lesson: { lesson: LessonRecord }
    mod_lesson_get_lesson_access_information: AccessInformation
    mod_lesson_get_pages: { pages: PageEntry[] }
    mod_lesson_get_pages_possible_jumps: { jumps: PossibleJump[] }
    mod_lesson_get_page_data: PageData
    mod_lesson_get_questions_attempts: { attempts: QuestionAttempt[] }
    mod_lesson_get_content_pages_viewed: { pages: PageView[] }
    mod_lesson_get_user_timers: { timers: Timer[] }
    mod_lesson_get_attempts_overview: { data?: RetakesOverview }
    mod_lesson_get_user_attempt: UserRetake
    mod_lesson_view_lesson: { status: boolean }
    mod_lesson_launch_attempt: { messages?: Message[] }
    mod_lesson_process_page: ProcessResult
    mod_lesson_finish_attempt: { data: EndEntry[]; messages?: Message[]; warnings?: unknown[] }
  }
}
