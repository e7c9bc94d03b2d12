import { defineActivity } from '@/core/components/course/activity/define'
import { answersSchema, SurveyOffline } from './offline'
import { SurveyPrefetch } from './prefetch'
import { Survey } from './survey'
import { SurveySync } from './sync'

/** A fixed set of questions, which each user answers once. */
export const survey = defineActivity({
  type: 'survey',
  services: {
    $qxaModSurvey: Survey,
    $qxaModSurveyOffline: SurveyOffline,
    $qxaModSurveyPrefetchHandler: SurveyPrefetch,
    $qxaModSurveySync: SurveySync,
  },
  stores: [answersSchema],
  screens: { index: () => import('./screens/index.vue') },
})
