/*
 * Checks how a package's download status is stored, rolled back and combined, through the file
 * pool of one app booted for all tests. The first test is a single sequence on one package: each
 * step builds on the record left by the step before, so the order matters. The second needs no
 * stored records and folds lists of statuses into one.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { PackageStatus } from '@/core/constants'
import { qxCoreEventPackageStatusChanged } from '@/core/events'
import { bootForTest } from '@/testing/boot'
import { signInStudent } from './testing'

const component = 'qxaModPage'

const qx = bootForTest()
await qx.$qxApp.ready()
const { $qxFilepool: pool } = qx

afterEach(() => {
  vi.restoreAllMocks()
})

test('a failed download restores the previous status and download time', async () => {
  const { siteId } = await signInStudent(qx)
  const now = vi.spyOn(Date, 'now')
  // Sets the clock in seconds; `updated` is in milliseconds, hence 30 beside 30_000.
  const store = (second: number, status: PackageStatus, revision?: number) => {
    now.mockReturnValue(second * 1000)
    return pool.storePackageStatus(siteId, component, '5', status, revision)
  }
  await store(10, 'downloading')
  await store(20, 'downloaded', 3)
  await store(30, 'downloading')
  expect(await pool.getPackageData(siteId, component, 5)).toMatchObject({
    ...{ componentId: 5, status: 'downloading', previous: 'downloaded' },
    ...{ revision: 3, downloadtime: 30, previousdownloadtime: 10, updated: 30_000 },
  })
  expect(await pool.setPackagePreviousStatus(siteId, component, 5)).toBe('downloaded')

  const listener = vi.fn()
  // Subscribed only now, so the events of the earlier steps are not counted.
  qx.$qxEvents.on(qxCoreEventPackageStatusChanged, listener)
  await store(40, 'downloaded', 9)
  const event = { siteid: siteId, component, componentId: 5, status: 'downloaded' }
  expect(listener.mock.calls).toEqual([[event]])
  // The status was already "downloaded", so revision 9 is not written, although the event fires.
  const stored = await pool.getPackageData(siteId, component, 5)
  expect(stored).toMatchObject({ revision: 3, downloadtime: 10, updated: 30_000 })

  await store(50, 'downloading')
  await store(60, 'notdownloaded')
  // The record is no longer "downloading", so nothing is rolled back.
  expect(await pool.setPackagePreviousStatus(siteId, component, 5)).toBe('notdownloaded')
})

test.each<[PackageStatus[], PackageStatus]>([
  [['downloaded', 'outdated', 'downloading'], 'outdated'],
  [['outdated', 'notdownloaded', 'downloaded'], 'notdownloaded'],
  [['notdownloadable', 'downloaded', 'downloading'], 'downloading'],
  [['notdownloadable', 'notdownloadable'], 'notdownloadable'],
  [['downloaded', 'unheard of' as PackageStatus], 'downloaded'],
])('%j together are %s', (statuses, together) => {
  // Undefined counts as "notdownloadable", the lowest weight; an unknown status has index -1 and
  // loses even to that.
  const fold = (folded: PackageStatus | undefined, status: PackageStatus) =>
    pool.determinePackagesStatus(folded, status)
  expect(statuses.reduce<PackageStatus | undefined>(fold, undefined)).toBe(together)
})
