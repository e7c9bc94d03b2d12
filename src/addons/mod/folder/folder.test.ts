/*
 * Tests the folder activity in two ways: `formatContents` alone with made-up paths, and the
 * screens of the app against the practice site. The tests on screen change the site's files or
 * read its requests, to check what a user sees and what the site is told.
 */
import { describe, expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { setUpActivityTests } from '@/testing/activity'
import { practiceSite } from '@/testing/practice-site'
import { button, shownText } from '@/testing/screens'
import { formatContents } from './tree'

const folderId = 124

test('the top level has its folders first; further down the order is that of appearance', () => {
  // The file names are the indexes. Paths without a folder name leave files 0 and 4 at the top,
  // while "a" and "/a/" lead to the same folder.
  const files = ['/', '/b/', 'a', '/a/c/', '/', '/a/'].map((filepath, index) => ({
    type: 'file',
    filepath,
    filename: `${index}`,
  }))
  // Folder b precedes a because its file comes first. Within a, the subfolder c stands between
  // files 2 and 5, where file 3 created it.
  expect(formatContents(files)).toMatchObject([
    { name: 'b', contents: [files[1]] },
    { name: 'a', contents: [files[2], { filepath: '/a/c', contents: [files[3]] }, files[5]] },
    files[0],
    files[4],
  ])
})

describe('on screen', () => {
  const app = setUpActivityTests()

  test('a refresh and a second visit show new files', async () => {
    await app.openActivity(folderId)
    await expect.element(shownText('Read me first.txt')).toBeVisible()
    const { files } = await practiceSite.state()
    const known = files.filter(({ name }) => name === 'Read me first.txt')
    // Builds on the list read at the start, so the second call passes "Later.txt" without
    // "Late.txt".
    const add = (name: string) => practiceSite.change({ files: [...known, { ...known[0], name }] })
    await add('Late.txt')
    await button('Info').click()
    await button('Refresh').click()
    await expect.element(shownText('Late.txt')).toBeVisible()
    await add('Later.txt')
    await app.openActivity(folderId)
    await expect.element(shownText('Later.txt')).toBeVisible()
  })

  test('a file of a subfolder belongs to the module, and only the top level is a view', async () => {
    await app.openActivity(folderId)
    await shownText('Data').click()
    await page.getByLabelText('Download: peas.csv').click()
    const { $qxFilepool: pool, $qxSite: site } = app.qx
    const files = () => pool.getFilesByComponent(site.getId() ?? '', 'qxaModFolder', folderId)
    // Polls, since the click returns before the file is registered in the pool.
    await expect.poll(files).toHaveLength(1)
    expect(await practiceSite.requests('mod_folder_view_folder')).toHaveLength(1)
  })
})
