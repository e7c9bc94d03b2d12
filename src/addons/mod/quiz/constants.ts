export const qxaModQuizComponent = 'qxaModQuiz'
export const qxaModQuizEventAttemptFinished = 'qxa_mod_quiz_attempt_finished'
export const qxaModQuizEventAutomSynced = 'qxa_mod_quiz_autom_synced'

/** Milliseconds after which a quiz needs synchronising. */
export const qxaModQuizSyncTime = 300000

/** The page number of the player's summary, and of a review of all pages at once. */
export const summaryPage = -1
export const allPages = -1

export interface AttemptFinished {
  quizId: number
  attemptId: number
  /** False while the finished attempt waits on the device. */
  synced: boolean
}

declare module '@/core/events' {
  interface EventMap {
    [qxaModQuizEventAttemptFinished]: AttemptFinished
    [qxaModQuizEventAutomSynced]: {
      siteid: string
      quizid: number
      attemptFinished: boolean
      warnings: string[]
    }
  }
}
