/*
 * Checks the groups of activities and courses against the practice site, with one sign-in shared
 * by all tests. The table covers the group modes with and without the entry for everybody; the
 * last test separates refusals, which add nothing, from failures, which reject.
 */
import { beforeAll, expect, test } from 'vitest'
import { core } from '@/core'
import { bootForTest } from '@/testing/boot'
import { practiceSite } from '@/testing/practice-site'
import { signIn } from '@/testing/signed-in'

const qx = bootForTest({ modules: core })

/** Activities of the practice site's biology course, by their group mode. */
let activities: Record<'none' | 'separate' | 'visible', number>

beforeAll(async () => {
  await signIn(qx)
  const { modules } = await practiceSite.state()
  // A module without a groupmode counts as mode 0. If the site had no module of a mode, reading
  // the id would throw here.
  const find = (mode: number) => modules.find(({ groupmode = 0 }) => groupmode === mode)!.id
  activities = { none: find(0), separate: find(1), visible: find(2) }
})

test.each([
  ['none', false, []],
  ['separate', false, ['Group']],
  ['separate', true, ['All', 'Group']],
  ['visible', false, ['All', 'Group', 'Group']],
] as const)('an activity of mode %s, with everybody added: %s', async (mode, addAll, expected) => {
  const info = await qx.$qxGroups.getActivityGroupInfo(activities[mode], addAll)
  // Reduces each group to its kind, so that the order is checked too: id 0 becomes "All" and must
  // come first.
  expect(info.groups.map(({ id }) => (id ? 'Group' : 'All'))).toEqual(expected)
  expect([info.separateGroups, info.visibleGroups]).toEqual([
    mode === 'separate',
    mode === 'visible',
  ])
})

test('courses that refuse add no groups; after a failure nobody knows them', async () => {
  const { groups } = await practiceSite.state()
  const [{ courseid }] = groups
  // The second course is refused, yet the groups of the first still arrive.
  const found = await qx.$qxGroups.getUserGroups([{ id: courseid }, 99999])
  expect(found.length).toBeGreaterThan(0)
  expect(await qx.$qxGroups.getUserGroups([99999])).toEqual([])
  expect(await qx.$qxGroups.activityHasGroups(99999)).toBe(false)
  await practiceSite.fault({ on: 'course_user_groups', status: 503 })
  // Asks for a course not read above, since a cached answer could hide the failure.
  await expect(qx.$qxGroups.getUserGroups([courseid + 1])).rejects.toBeTruthy()
})
