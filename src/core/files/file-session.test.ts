/*
 * Checks that a session keeps a separate list of files for each site, with the current site as the
 * default.
 */
import { expect, test } from 'vitest'
import type { Services } from '@/kernel/services'
import { FileSession } from './file-session'

test('the same component and item of two sites have two lists of files', () => {
  let siteId = 'one'
  const session = new FileSession({ $qxSite: { getId: () => siteId } } as Services)
  const files = [{ name: 'a' }, { name: 'b' }]
  expect(session.getFiles('assign', 1)).toEqual([])
  session.setFiles('assign', 1, files)
  session.addFile('assign', 1, { name: 'c' })
  session.addFile('assign', 1, { name: 'other' }, 'two')
  session.removeFile('assign', 1, files[0])
  // The list is [b, c] by now, so neither 2 nor -1 is a valid index and both calls change nothing.
  session.removeFileByIndex('assign', 1, 2)
  session.removeFileByIndex('assign', 1, -1)
  expect(files.map(({ name }) => name)).toEqual(['b', 'c'])
  expect(session.getFiles('assign', 1)).toBe(files)
  session.clearFiles('assign', 1)
  // Clearing drops the session's list but leaves the caller's array as it was.
  expect(files).toHaveLength(2)
  expect(session.getFiles('assign', 1)).toEqual([])
  siteId = 'two'
  expect(session.getFiles('assign', '1')).toEqual([{ name: 'other' }])
})
