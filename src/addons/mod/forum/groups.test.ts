/*
 * Checks which groups readPostingOptions offers a student and a teacher, and whether they may pin,
 * against a practice site. The table covers sites that answer or lack the function to ask; the
 * other two tests make the question hang, fail or be refused. Those two sign in before they set
 * the fault, so that only the reading meets it.
 */
import { expect, test } from 'vitest'
import { setUpActivityTests } from '@/testing/activity'
import { waitLimit } from '@/testing/limits'
import { practiceSite } from '@/testing/practice-site'
import { signIn } from '@/testing/signed-in'
import { kelvraReleases } from '@/core/sites/wire'
import { within } from '@/core/util/promises'
import { readPostingOptions } from './groups'
import { fieldNotes as separate, modules } from './testing'

const app = setUpActivityTests()

const visible = { cid: 2, forumid: 6, cmid: modules.lending }
const ungrouped = { cid: 3, forumid: 5, cmid: modules.debate }
const unfixed = { version: String(kelvraReleases['3.2'] + 1) }
/**
 * Without this function filterGroups cannot ask group by group and narrows the allowed groups by
 * the user's own, which still gives the student [1].
 */
const cannotAsk = { functionsOff: ['mod_forum_can_add_discussion'] }

test.each([
  { user: 'student', forum: ungrouped, settings: {}, ids: undefined, canPin: false },
  { user: 'student', forum: separate, settings: {}, ids: [1], canPin: false },
  { user: 'student', forum: visible, settings: {}, ids: [1], canPin: false },
  { user: 'student', forum: visible, settings: cannotAsk, ids: [1], canPin: false },
  { user: 'teacher', forum: separate, settings: {}, ids: [-1, 1, 2], canPin: true },
  { user: 'teacher', forum: visible, settings: unfixed, ids: [1, 2], canPin: true },
  { user: 'teacher', forum: visible, settings: cannotAsk, ids: [1, 2], canPin: false },
])('the $user may post to $ids in forum $forum.forumid with $settings', async (given) => {
  await practiceSite.change({ settings: given.settings })
  await signIn(app.qx, given.user)
  const { groups, canPin } = await readPostingOptions(app.qx, given.forum)
  // Optional chaining keeps a forum without groups, undefined, apart from one with an empty list.
  expect([groups?.map(({ id }) => id), canPin]).toEqual([given.ids, given.canPin])
})

test('on a silent site, the form for a discussion opens without the answer', async () => {
  await signIn(app.qx, 'student')
  await practiceSite.fault({ on: 'mod_forum_can_add_discussion', hold: true })
  const opening = within(waitLimit, readPostingOptions(app.qx, visible))
  // The questions for single groups hang as well, and a group without an answer is kept, so both
  // visible groups appear.
  expect(await opening).toMatchObject({ isUndecided: true, groups: [{ id: 1 }, { id: 2 }] })
})

test('while the site cannot tell who may post to all, no group is suggested', async () => {
  await signIn(app.qx, 'teacher')
  const on = 'mod_forum_can_add_discussion'
  await practiceSite.fault({ on, status: 503 })
  expect(await readPostingOptions(app.qx, separate)).toHaveProperty('isUndecided', true)
  await practiceSite.clearFaults()
  // A refusal counts as an answer, unlike the 503 above, so the result is no longer undecided.
  await practiceSite.fault({ on, refuse: { errorcode: 'nopermissions' } })
  expect(await readPostingOptions(app.qx, separate)).not.toHaveProperty('isUndecided')
})
