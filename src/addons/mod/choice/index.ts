import { defineActivity } from '@/core/components/course/activity/define'
import { Choice } from './choice'
import { ChoiceOffline, responsesSchema } from './offline'
import { ChoicePrefetch } from './prefetch'
import { ChoiceSync } from './sync'

/** A poll: the user picks one or several options, and may see how the others chose. */
export const choice = defineActivity({
  type: 'choice',
  services: {
    $qxaModChoice: Choice,
    $qxaModChoiceOffline: ChoiceOffline,
    $qxaModChoicePrefetchHandler: ChoicePrefetch,
    $qxaModChoiceSync: ChoiceSync,
  },
  stores: [responsesSchema],
  screens: { index: () => import('./screens/index.vue') },
})
