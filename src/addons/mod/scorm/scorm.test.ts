import { expect, onTestFinished, test, vi } from 'vitest'
import { setUpActivityTests } from '@/testing/activity'
import { practiceSite } from '@/testing/practice-site'
import { AttemptStore } from './offline'
import { TrackSaver } from './track-saver'

const app = setUpActivityTests()
const item = { instance: 5122, courseid: 2 }
const at = (value: string) => [{ element: 'cmi.core.lesson_location', value }]
const onSite = async () => (await practiceSite.state()).scorms[0].attempts[3]

async function startSaver() {
  const { qx } = app
  const attempt = { number: 1, offline: false }
  return new TrackSaver(qx, {
    scorm: await qx.$qxaModScorm.getScormById(2, item.instance),
    siteId: qx.$qxSite.getId()!,
    store: await qx.$qxaModScormOffline.open(item.instance),
    userData: await qx.$qxaModScorm.getScormUserData(item.instance, attempt),
    attempt,
    onOffline() {},
    onSettled() {},
  })
}

test('an attempt whose commit lost its answer arrives as the same attempt', async () => {
  const saver = await startSaver()
  await practiceSite.fault({ on: 'insert_scorm_tracks', lose: true, times: 1 })
  for (const place of ['one', 'two']) {
    saver.add(2, at(place))
    await saver.flush()
  }
  expect(saver.attempt.offline).toBe(true)
  await app.qx.$qxaModScormSync.sync(item)
  expect(await onSite()).toEqual({ 1: { 2: { 'cmi.core.lesson_location': 'two' } } })
})

test('an offline attempt that collides with the site is renumbered', async () => {
  const store = await app.qx.$qxaModScormOffline.open(item.instance)
  await store.createNewAttempt(2, 1, [{ scoid: 2, ...at('here')[0] }])
  const done = { 'cmi.core.lesson_status': 'completed' }
  await practiceSite.change({
    scorms: { 5122: { attempts: { 3: { 1: { 2: done, 3: done, 4: done, 5: done } } } } },
  })
  await app.qx.$qxaModScormSync.sync(item)
  expect((await onSite())[2]).toEqual({ 2: { 'cmi.core.lesson_location': 'here' } })
  expect(await store.getAttempts()).toEqual([])
})

test('a damaged package leaves the old one whole, and the next try succeeds', async () => {
  const { $qxaModScormPrefetchHandler: handler, $qxSitesManager: sites } = app.qx
  const place = { module: await app.findModule(122), courseId: 2, site: await sites.getSite() }
  await handler.download(place)
  const size = await handler.getDownloadedSize(place)
  expect(size).toBeGreaterThan(0)
  await practiceSite.fault({ on: 'safety.zip', status: 200, body: 'no zip', times: 1 })
  await expect(handler.download(place)).rejects.toBeTruthy()
  expect(await handler.getDownloadedSize(place)).toBe(size)
  await handler.download(place)
  expect(await handler.getDownloadedSize(place)).toBe(size)
})

test('tracks that neither the site nor the device took are kept for the next try', async () => {
  const saver = await startSaver()
  await practiceSite.fault({ on: 'insert_scorm_tracks', status: 500, body: 'down', times: 1 })
  const create = vi.spyOn(AttemptStore.prototype, 'createNewAttempt')
  onTestFinished(() => create.mockRestore())
  create.mockRejectedValueOnce(new Error('The disk is full.'))
  saver.add(2, at('kept'))
  await vi.waitFor(() => expect(saver.hasFailed).toBe(true))
  expect(saver.add(2, [])).toBe(false)
  expect(await saver.flush()).toBe(true)
  expect(await onSite()).toEqual({ 1: { 2: { 'cmi.core.lesson_location': 'kept' } } })
})
