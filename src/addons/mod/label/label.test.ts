/*
 * Checks the row that a label gets in the course and where a link to a label leads, both against
 * the practice site.
 */
import { expect, test } from 'vitest'
import { startRow } from '@/core/components/course/module-row'
import { setUpActivityTests } from '@/testing/activity'
import { practiceSite } from '@/testing/practice-site'
import { shownText } from '@/testing/screens'

const app = setUpActivityTests()

test('every row made of a label has the text as its title, and no tap', async () => {
  const module = await app.findModule(102)
  const initialise = app.qx.$qxCourseDelegate.getContentHandlerControllerFor('label', module, 2, 10)
  // Both rows are made from one module before either is checked. The first empties `description`,
  // so the second has to find its text in `descriptioncopy`.
  for (const { row } of [startRow(initialise), startRow(initialise)]) {
    expect(row.title).toContain('Welcome to biology!')
    expect([row.action, row.icon, module.description]).toEqual([undefined, '', ''])
  }
})

test('a link to a label opens its course', async () => {
  await app.qx.$qxContentLinksHelper.handleLink(`${practiceSite.url}/mod/label/view.php?id=116`)
  await expect.element(shownText('In the pond water')).toBeVisible()
})
