/*
 * Tries the page checks and the console watcher on small documents in a real browser. One browser
 * serves the whole file, and each test opens a page of its own in it, so neither content nor
 * listeners carry over.
 */
import type { Browser } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { launchBrowser, openPage } from './browser.ts'
import { checkPage, ConsoleErrors } from './checks.ts'

let browser: Browser
beforeAll(async () => void (browser = await launchBrowser()))
afterAll(() => browser.close())

const documentWith = (body: string) =>
  `<!doctype html><html lang="en"><title>Test</title><main>${body}</main></html>`

// Each body comes with the one finding it must give, or `undefined` for none. The doubly escaped
// `&amp;#32;` is shown to the reader as `&#32;`, which is why it counts as raw text.
test.each([
  ['<button aria-label="Save"><svg width="24" height="24"></svg></button>', undefined],
  ['<button><svg width="24" height="24"></svg></button>', /^axe button-name/],
  ['<p>qxa.mod_forum.reply</p>', /^raw text: qxa.mod_forum.reply/],
  ['<button aria-label="qx.core.save"></button>', /^raw text: qx.core.save/],
  ['<p hidden>qx.core.save</p>', undefined],
  ['<p>undefined</p>', /^raw text: undefined/],
  ['<p>Field&amp;#32;notes</p>', /^raw text: &#32;/],
  ['<div style="overflow: hidden"><p style="width: 500px">Cut off</p></div>', /^wider than/],
  [`<p>${'long'.repeat(40)}</p>`, /^wider than/],
  ['<div tabindex="0" style="overflow: auto"><p style="width: 500px">Table</p></div>', undefined],
])('checks %s', async (body, finding) => {
  // At 400 pixels, the paragraphs of 500 stick out. The last row passes all the same, because its
  // container scrolls sideways.
  const page = await openPage(browser, 400)
  await page.setContent(documentWith(body))
  expect(await checkPage(page)).toEqual(finding ? [expect.stringMatching(finding)] : [])
})

test('reports console errors, exceptions and policy violations, unless they are expected', async () => {
  const page = await openPage(browser, 400)
  // Has to listen before the content is set, since the scripts run while it loads.
  const errors = new ConsoleErrors(page)
  errors.expect(/on purpose/)
  await page.setContent(`
    <script>console.error('on purpose'); console.error('logged'); throw new Error('thrown')</script>
    <meta http-equiv="Content-Security-Policy" content="script-src 'none'" />
    <script>alert()</script>`)
  const found: string[] = []
  // `take` empties its list, so the polls gather their results in `found`, whose new length `push`
  // returns. The expected error is filtered out, which leaves three.
  await expect.poll(() => found.push(...errors.take())).toBe(3)
  expect(found.join('\n')).toMatch(/logged[^]*thrown[^]*Content Security Policy/)
})
