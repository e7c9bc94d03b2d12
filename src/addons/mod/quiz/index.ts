/*
 * Joins the parts of the quiz into one activity definition, exported as `quiz`: services, stores,
 * screens, links and the set-up of the access rules. The keys under `services` are the names by
 * which other code reads them, as the player's sessions do with `$qxaModQuizOnline`, so renaming a
 * key means renaming its uses too.
 */
import { defineActivity } from '@/core/components/course/activity/define'
import { accessRuleServices, registerAccessRules } from './accessrules'
import { AccessRulesDelegate } from './accessrules/delegate'
import { passwordsSchema } from './accessrules/password'
import { QuizHelper } from './helper'
import { reviewLink } from './links'
import { attemptsSchema, QuizOffline } from './sync/offline'
import { QuizOnline } from './online'
import { QuizPrefetch } from './prefetch'
import { Quiz } from './quiz'
import { QuizSync } from './sync/sync'

/** A test that is attempted page by page, online or offline, and reviewed afterwards. */
export const quiz = defineActivity({
  type: 'quiz',
  services: {
    $qxaModQuiz: Quiz,
    $qxaModQuizAccessRulesDelegate: AccessRulesDelegate,
    $qxaModQuizHelper: QuizHelper,
    $qxaModQuizOffline: QuizOffline,
    $qxaModQuizOnline: QuizOnline,
    $qxaModQuizPrefetchHandler: QuizPrefetch,
    $qxaModQuizSync: QuizSync,
    ...accessRuleServices,
  },
  stores: [attemptsSchema, passwordsSchema],
  screens: {
    // Each screen is a function around a dynamic import, so its module is loaded when the function
    // is called, not with this definition.
    index: () => import('./screens/index.vue'),
    attempt: () => import('./screens/attempt.vue'),
    player: () => import('./screens/player.vue'),
    review: () => import('./screens/review.vue'),
  },
  row: { size: false },
  links: { review: reviewLink },
  gradeLink: true,
  configure: registerAccessRules,
})
