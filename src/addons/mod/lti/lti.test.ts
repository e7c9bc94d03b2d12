/*
 * Tests launching an external tool, from the generated form to what reaches the practice site. The
 * first test parses the launcher's markup without a site. The others share one app and either
 * count the requests to the tool or spy on the service, so that repeated, replayed and invalid
 * launches can be told apart.
 */
import { describe, expect, test, vi } from 'vitest'
import { setUpActivityTests } from '@/testing/activity'
import { practiceSite } from '@/testing/practice-site'
import { button, shownText } from '@/testing/screens'
import { generateLauncher, launcherFile } from './launcher'

const toolId = 138

test('the launcher keeps the order and the values, whatever they hold', () => {
  // Holds a quote, a tag and an entity, each of which would change the form if it were not
  // escaped.
  const value = '"><script>&amp; ü'
  const names = ['a', 'ext_submit', '"b']
  const html = generateLauncher(
    'https://tool.test/?a="&b',
    names.map((name) => ({ name, value })),
  )
  const [form] = new DOMParser().parseFromString(html, 'text/html').forms
  expect(form.getAttribute('action')).toBe('https://tool.test/?a="&b')
  expect(
    [...form.querySelectorAll('input')].map((each) => [each.type, each.name, each.value]),
  ).toEqual([
    ['hidden', 'a', value],
    ['submit', '', value],
    ['hidden', '"b', value],
  ])
})

describe('with a site', () => {
  const app = setUpActivityTests()
  const launches = () => practiceSite.requests('/elsewhere/tool.php')

  test('two launches in a row work, leave no page behind, and cannot be replayed', async () => {
    const launch = vi.spyOn(app.qx.$qxaModLti, 'launch')
    await app.openActivity(toolId)
    await expect.element(button('Launch the activity')).toBeVisible()
    // Opening the screen reports no view; that happens at the launch.
    expect(await practiceSite.requests('mod_lti_view_lti')).toEqual([])
    for (const count of [1, 2]) {
      await button('Launch the activity').click()
      await expect.poll(launches).toHaveLength(count)
      app.qx.$qxUtil.closeInAppBrowser()
      // Waits for the launch itself to settle, since it deletes the launcher file at its end and
      // the next launch writes the same file.
      await launch.mock.results[count - 1].value
    }
    // Calls `launch` with the first launch's arguments, which skips fetching new data, so the tool
    // gets used parameters and answers 403.
    await app.qx.$qxaModLti.launch(...launch.mock.calls[0])
    await expect
      .poll(async () => (await launches()).map(({ status }) => status))
      .toEqual([200, 200, 403])
    app.qx.$qxUtil.closeInAppBrowser()
    expect((await launches())[0].headers).not.toHaveProperty('referer')
    await expect(app.qx.$qxFS.getFile(launcherFile)).rejects.toBeDefined()
    // Three launches but two views, because the replay did not pass through `launchModule`, which
    // reports them.
    await expect.poll(() => practiceSite.requests('mod_lti_view_lti')).toHaveLength(2)
  })

  test('a double tap launches once', async () => {
    const { $qxaModLti: tools } = app.qx
    const launch = vi.spyOn(tools, 'launch').mockResolvedValue()
    const module = await app.findModule(toolId)
    // Both calls start in the same tick, so the second finds the module's id already marked as
    // launching and returns.
    await Promise.all([1, 2].map(() => tools.launchModule(module, module.course)))
    expect(launch).toHaveBeenCalledOnce()
  })

  test('an address that is not http is not launched', async () => {
    const data = { endpoint: 'javascript:alert(1)', parameters: [] }
    vi.spyOn(app.qx.$qxaModLti, 'getLtiLaunchData').mockResolvedValue(data)
    const message = 'The launch address of this tool is not valid.'
    await app.openActivity(toolId)
    await expect.element(shownText(message)).toBeVisible()
    await expect(app.qx.$qxaModLti.launch(data.endpoint, [])).rejects.toBe(message)
  })
})
