/*
 * Follows a link to each kind of activity through `handleLink`, presses the buttons that its row
 * names, and checks that the view is reported and that the site then stores the completion.
 */
import { expect, test, vi } from 'vitest'
import { qxCoreEventCompletionModuleViewed } from '@/core/events'
import { setUpActivityTests } from '@/testing/activity'
import { practiceSite } from '@/testing/practice-site'
import { button, waitForState } from '@/testing/screens'

const app = setUpActivityTests()

test.each([
  ['book', 111, ['Next', 'Next']],
  ['chat', 104, []],
  ['folder', 124, []],
  ['imscp', 137, []],
  ['lti', 138, ['Launch the activity']],
  ['page', 112, []],
  ['resource', 103, []],
  ['url', 123, ['Open the link']],
])('a link opens the %s, and viewing completes it', async (type, id, presses) => {
  const { $qxContentLinksHelper: links, $qxEvents: events } = app.qx
  // These stubs keep the presses in the `url` and `lti` rows from leaving the application.
  vi.spyOn(app.qx.$qxUtil, 'openInBrowser').mockReturnValue()
  vi.spyOn(app.qx.$qxaModLti, 'launch').mockResolvedValue()
  const onViewed = vi.fn()
  events.on(qxCoreEventCompletionModuleViewed, onViewed)
  await practiceSite.change({
    modules: { [id]: { completion: 'automatic', completesOnView: true, completed: null } },
  })

  await links.handleLink(`${practiceSite.url}/mod/${type}/view.php?id=${id}`)
  await waitForState(app.qx, `site.mod_${type}`)
  for (const [index, label] of presses.entries()) {
    // A book reports each chapter once it shows, and only then leads on to the next.
    const views = () => practiceSite.requests(`mod_${type}_view_`)
    // For a book, one view is expected before the first press and two before the second. For the
    // others, none is expected before the press.
    await expect.poll(views).toHaveLength(type === 'book' ? index + 1 : 0)
    await button(label).first().click()
  }

  await expect.poll(() => onViewed).toHaveBeenCalled()
  const { modules } = await practiceSite.state()
  // `completed` starts as null, which has no properties, so this fails unless the view was stored.
  expect(modules.find((module) => module.id === id)?.completed).toHaveProperty('3')
})
