/*
 * Tests that `$qxSite` passes each call to the site that is current at that moment, and what it
 * returns when there is none.
 */
import { expect, test } from 'vitest'
import { core } from '@/core'
import { bootForTest } from '@/testing/boot'
import type { Site } from '../site'
import type { SiteInfo } from '../types'

/** An application in which a test decides who is signed in. */
function bootWithSite() {
  // The stubbed manager reads this variable at each call, so `use` changes the site beneath a
  // `$qxSite` that already exists.
  let current: Site | undefined
  const qx = bootForTest({
    modules: core,
    services: { $qxSitesManager: { getCurrentSite: () => current } },
  })
  const infos = { userid: 5 } as SiteInfo
  const use = (id: string) => {
    current = qx.$qxSitesFactory.makeSite(id, `http://${id}.test`, 't', infos)
  }
  return { qx, use }
}

test('speaks for whichever site is current, and has nothing to say without one', async () => {
  const { qx, use } = bootWithSite()
  const site = qx.$qxSite
  expect(site.isLoggedIn()).toBe(false)
  expect([site.getId(), site.getUserId(), site.wsAvailable('x')]).toEqual([
    undefined,
    undefined,
    false,
  ])
  // `read` is asynchronous and has no listed result, so without a site it rejects with undefined.
  await expect(site.read('x')).rejects.toBeUndefined()
  use('one')
  expect([site.isLoggedIn(), site.getId(), site.getUserId()]).toEqual([true, 'one', 5])
  use('two')
  expect(site.getURL()).toBe('http://two.test')
})
