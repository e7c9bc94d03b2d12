/*
 * Runs downloads through a fresh view against the practice site and checks what they accept, when
 * they fail and what they leave in the cache. Most tests read the same groups once directly, then
 * change the site or plant a fault, and read again by the id of the view. The number of requests
 * that reached the site tells a cached answer from a new one. The faults and changes live in the
 * practice site, so it is reset after each test.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Services } from '@/kernel/services'
import { core } from '@/core'
import { emulator } from '@/core/components/emulator'
import { bootForTest } from '@/testing/boot'
import { practiceSite } from '@/testing/practice-site'
import { signIn } from '@/testing/signed-in'
import { accountIdOf, withFreshView } from './fresh-view'
import type { Site } from './site'

const groupsOf = 'core_group_get_course_user_groups'

let qx: Services
let site: Site

beforeEach(async () => {
  qx = bootForTest({ modules: [...core, emulator] })
  site = await signIn(qx)
})
afterEach(async () => {
  vi.restoreAllMocks()
  await practiceSite.reset()
})

/** Reads as services do: they get a site's id, which may be that of a view, and look the site up. */
async function readGroups(siteId?: string, courseid = 2) {
  const found = await qx.$qxSitesManager.getSite(siteId)
  return found.read(groupsOf, { courseid }, { cacheKey: 'groups' })
}

const requestCount = async () => (await practiceSite.requests(groupsOf)).length

test('a download takes no answer from before it began, and none twice', async () => {
  // Puts an answer with the old name into the cache, which the view must then pass over.
  await readGroups()
  await practiceSite.change({ groups: { 1: { name: 'Renamed' } } })
  const answers = await withFreshView(site, async (view) => [
    await readGroups(view.getId()),
    await readGroups(view.getId()),
  ])
  expect(JSON.stringify(answers[0])).toContain('Renamed')
  expect(answers[1]).toEqual(answers[0])
  // The account itself now gets the new answer too: what a view reads also renews the ordinary
  // cache.
  expect(await readGroups()).toEqual(answers[0])
  // One request before the download and one for the view's first read; the view's second read and
  // the last read cost none.
  expect(await requestCount()).toBe(2)
})

test.each([
  ['a passing failure', true, { status: 502 }],
  ['a refusal', false, { refuse: { errorcode: 'nopermissions', message: 'Not for you' } }],
  ['the deleted account of a person', false, { refuse: { errorcode: 'userdeleted' } }],
])('%s that was ignored fails the download: %s', async (_, fails, fault) => {
  await readGroups()
  await practiceSite.fault({ on: groupsOf, ...fault })
  // The download swallows the error itself, so a rejection can only come from the failure that the
  // view has recorded.
  const download = withFreshView(site, (view) => readGroups(view.getId()).catch(() => 'ignored'))
  if (fails) await expect(download).rejects.toMatch('Error connecting')
  else expect(await download).toBe('ignored')
  // The failure takes one request more than the refusal, because a lost connection is tried again
  // and a site's "no" is not.
  expect(await requestCount()).toBe(fails ? 2 : 1)
})

test('a read that loses its connection gets a second try', async () => {
  // Fails a single time, so the second try succeeds and the view records no failure.
  await practiceSite.fault({ on: groupsOf, status: 502, times: 1 })
  await withFreshView(site, (view) => readGroups(view.getId()))
  expect(await requestCount()).toBe(2)
})

test('a function that the site lacks fails no download that can do without it', async () => {
  // The error for an unknown function counts as an answer of the site, so the view does not record
  // it and the caught value stands.
  const read = (view: Site) => view.read('core_no_such_function').catch(() => 'ignored')
  expect(await withFreshView(site, read)).toBe('ignored')
})

test('an answer that finds no room fails the download, and old ones still serve the screens', async () => {
  const old = await readGroups()
  await practiceSite.change({ groups: { 1: { name: 'Renamed' } } })
  const full = new DOMException('Full', 'QuotaExceededError')
  // Every insert into the site's database now fails as on a full device, so the new answer arrives
  // but cannot be kept.
  const insert = vi.spyOn(site.getDb(), 'insert').mockRejectedValue(full)
  await expect(withFreshView(site, (view) => readGroups(view.getId()))).rejects.toBeTruthy()
  insert.mockRestore()
  // This would contain the new name if the failed insert had already cost the old answer its
  // place.
  expect(await readGroups()).toEqual(old)
})

test('the id of a view names the same folders as that of its account', async () => {
  const { $qxFS: files } = qx
  await withFreshView(site, async (view) => {
    // A view's id is the account's id, "#" and a moment: "abc" at moment 7 gives "abc#7", which
    // accountIdOf cuts back to "abc".
    expect(view.getId()).not.toBe(site.getId())
    expect(accountIdOf(view.getId())).toBe(site.getId())
    expect(files.getSiteFolder(view.getId())).toBe(files.getSiteFolder(site.getId()))
  })
})
