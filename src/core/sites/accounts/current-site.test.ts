import { expect, test } from 'vitest'
import { core } from '@/core'
import { bootForTest } from '@/testing/boot'
import type { Site } from '../site'
import type { SiteInfo } from '../types'

/** An application in which a test decides who is signed in. */
function bootWithSite() {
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
  await expect(site.read('x')).rejects.toBeUndefined()
  use('one')
  expect([site.isLoggedIn(), site.getId(), site.getUserId()]).toEqual([true, 'one', 5])
  use('two')
  expect(site.getURL()).toBe('http://two.test')
})

test('the same component and item of two sites have two lists of files', () => {
  const { qx, use } = bootWithSite()
  const session = qx.$qxFileSession
  use('one')
  const files = [{ name: 'a' }, { name: 'b' }]
  expect(session.getFiles('assign', 1)).toEqual([])
  session.setFiles('assign', 1, files)
  session.addFile('assign', 1, { name: 'c' })
  session.addFile('assign', 1, { name: 'other' }, 'two')
  session.removeFile('assign', 1, files[0])
  session.removeFileByIndex('assign', 1, 2)
  session.removeFileByIndex('assign', 1, -1)
  expect(files.map(({ name }) => name)).toEqual(['b', 'c'])
  expect(session.getFiles('assign', 1)).toBe(files)
  session.clearFiles('assign', 1)
  expect(files).toHaveLength(2)
  expect(session.getFiles('assign', 1)).toEqual([])
  use('two')
  expect(session.getFiles('assign', '1')).toEqual([{ name: 'other' }])
})
