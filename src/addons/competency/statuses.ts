export const qxaCompetencyStatusDraft = 0
export const qxaCompetencyStatusActive = 1
export const qxaCompetencyStatusComplete = 2
export const qxaCompetencyStatusWaitingForReview = 3
export const qxaCompetencyStatusInReview = 4

export const qxaCompetencyReviewStatusIdle = 0
export const qxaCompetencyReviewStatusWaitingForReview = 1
export const qxaCompetencyReviewStatusInReview = 2

const planStatusKeys: Record<number, string> = {
  [qxaCompetencyStatusDraft]: 'qxa.competency.planstatusdraft',
  [qxaCompetencyStatusActive]: 'qxa.competency.planstatusactive',
  [qxaCompetencyStatusComplete]: 'qxa.competency.planstatuscomplete',
  [qxaCompetencyStatusWaitingForReview]: 'qxa.competency.planstatuswaitingforreview',
  [qxaCompetencyStatusInReview]: 'qxa.competency.planstatusinreview',
}

const reviewStatusKeys: Record<number, string> = {
  [qxaCompetencyReviewStatusIdle]: 'qxa.competency.usercompetencystatus_idle',
  [qxaCompetencyReviewStatusWaitingForReview]:
    'qxa.competency.usercompetencystatus_waitingforreview',
  [qxaCompetencyReviewStatusInReview]: 'qxa.competency.usercompetencystatus_inreview',
}

/** The language key of a plan's status, or the number of an unknown one. */
export const planStatusName = (status: number) => planStatusKeys[status] ?? String(status)

/** The language key of a rating's review status, or the number of an unknown one. */
export const reviewStatusName = (status: number) => reviewStatusKeys[status] ?? String(status)
