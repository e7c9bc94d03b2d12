/*
 * Checks that activities stay usable while the practice site answers 503 to some of the calls they
 * make. Each case finds its module first, then sets the faults, and only then navigates, so that
 * the screen meets them while it loads. A text from the usable part of the screen is the proof.
 */
import { expect, test } from 'vitest'
import { setUpActivityTests } from '@/testing/activity'
import { practiceSite } from '@/testing/practice-site'
import { shownText } from '@/testing/screens'

const app = setUpActivityTests()

test.each([
  ['assign', 115, 'Edit submission', ['mod_assign_get_submissions', 'core_user_get']],
  ['choice', 125, 'Save my choice', ['mod_choice_get_choice_results']],
  ['feedback', 134, 'Answer the questions', ['mod_feedback_launch_feedback']],
  ['folder', 124, 'Genes', ['mod_folder_get_folders_by_courses']],
  ['forum', 131, 'Add a new discussion topic', ['core_group_get_activity_groupmode']],
  [
    'wiki',
    262,
    'This page has no content.',
    ['core_group_get_activity_groupmode', 'core_user_get'],
  ],
])('%s: can be used although the site fails what only adorns it', async (_, id, text, lookUps) => {
  const module = await app.findModule(id)
  for (const on of lookUps) await practiceSite.fault({ on, status: 503 })
  await app.qx.$qxNavigation.go(`site.mod_${module.modname}`, { module, courseid: module.course })
  await expect.element(shownText(text).first()).toBeVisible()
})

test('quiz: an attempt can be continued although the site fails what only tells its grade', async () => {
  const module = await app.findModule(113)
  // The attempt is started before the fault is set, so the screen has one to continue.
  await app.qx.$qxaModQuizOnline.startAttempt(module.instance, {})
  await practiceSite.fault({ on: 'mod_quiz_get_user_best_grade', status: 503 })
  await app.qx.$qxNavigation.go('site.mod_quiz', { module, courseid: module.course })
  // Both texts must show: the failure is told, yet the way into the attempt stays open.
  await expect.element(shownText('Error loading content.')).toBeVisible()
  await expect.element(shownText('Continue the last attempt')).toBeVisible()
})
