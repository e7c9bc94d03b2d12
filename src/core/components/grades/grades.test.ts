/*
 * Runs the grade service against a practice site and mounts the formatted table once. The service
 * tests sign in, change or break the site's answers, and check what the cache or the other source
 * then yields. The expected type tells the source: grade items give text such as '41.50', the
 * table a number such as 41.5.
 */
import { h } from 'vue'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { page } from 'vitest/browser'
import '@/theme/theme.css'
import type { Services } from '@/kernel/services'
import { bootForTest } from '@/testing/boot'
import { mountForTest } from '@/testing/mount'
import { practiceSite } from '@/testing/practice-site'
import { forgetSites, signIn } from '@/testing/signed-in'
import { formatGradesTable } from './format'
import GradesTable from './ui/GradesTable.vue'

const [biology, poster] = [2, 136]
let qx: Services

beforeEach(() => void (qx = bootForTest()))
afterEach(() => forgetSites(qx))

const posterGrade = async () =>
  (await qx.$qxGrades.getGradeModuleItems(biology, poster))[0].gradeformatted
const regrade = (grade: number) => practiceSite.change({ grades: { [poster]: { 3: { grade } } } })

test.each([
  ['grade items', [], ['41.50', '45.00', '47.00']],
  ['only the table', ['gradereport_user_get_grade_items'], [41.5, 45, 47]],
])(
  "an activity's grade is cached until invalidated, on a site with %s",
  async (_, functionsOff, expected) => {
    await practiceSite.change({ settings: { functionsOff } })
    await signIn(qx)
    await posterGrade()
    await regrade(45)
    // Course 22 has the prefix `qxGrades:items:22:`, which no key of course 2 starts with, so the
    // old grade still comes back.
    await qx.$qxGrades.invalidateGradeCourseItems(22)
    expect(await posterGrade()).toBe(expected[0])
    // Without a user or group this means the signed-in user and group 0, the same key that
    // `posterGrade` reads.
    await qx.$qxGrades.invalidateGradeModuleItems(biology)
    expect(await posterGrade()).toBe(expected[1])
    await regrade(47)
    await qx.$qxGrades.invalidateGradeCourseItems(biology)
    expect(await posterGrade()).toBe(expected[2])
  },
)

test('the table stands in when the grade items fail; an ungraded activity rejects', async () => {
  await signIn(qx)
  await practiceSite.fault({ on: 'get_grade_items', status: 500 })
  expect(await posterGrade()).toBe(41.5)
  await expect(qx.$qxGrades.getGradeModuleItems(biology, 112)).rejects.toMatchObject({
    kind: 'not-listed',
  })
})

test('a site that answers without any grades has none, which is no failure to read them', async () => {
  await signIn(qx)
  // Both function names contain this text, and the body has neither `usergrades` nor `tables`, so
  // falling back to the table rejects as well.
  await practiceSite.fault({ on: 'gradereport_user_get', status: 200, body: { warnings: [] } })
  await expect(posterGrade()).rejects.toMatchObject({ kind: 'not-listed' })
})

test('asking whether a report is readable does not shield it from a refresh', async () => {
  await signIn(qx)
  expect(await qx.$qxGrades.isPluginEnabledForUser(biology, 5)).toBe(false)
  expect(await qx.$qxGrades.isPluginEnabledForUser(biology, 3)).toBe(true)
  await regrade(12.25)
  // The check for user 3 shares the table's cache key, so this drops its answer, too.
  await qx.$qxGrades.invalidateGradesTableData(biology, 3)
  expect(JSON.stringify(await qx.$qxGrades.getGradesTable(biology))).toContain('12.25')
})

test('on a phone a long word leaves the grade in sight', async () => {
  await page.viewport(360, 800)
  const itemname = { content: 'Wahrscheinlichkeitsrechnungsaufgaben', celltype: 'th' }
  const row = { itemname, grade: { content: '8,50' } }
  const table = formatGradesTable({ maxdepth: 1, tabledata: [row] })
  const host = mountForTest(qx, () => h(GradesTable, { table, forcePhoneView: true }))
  const { scrollWidth, clientWidth } = host.querySelector('.qx-table')!
  expect(host).toHaveTextContent('8,50')
  // A larger scroll width would mean that the long name pushes the table beyond its visible box.
  expect(scrollWidth).toBe(clientWidth)
})
