/*
 * Checks that requests with secrets do not follow a redirect to a foreign site, and that a
 * redirected download does not store a web page as another kind of file. One practice site answers
 * with the redirect, and `other` records what reaches it. The two tables at the end test the rules
 * for origins without sending a request.
 */
import { afterEach, expect, test } from 'vitest'
import { bootForTest } from '@/testing/boot'
import { openPracticeSite, practiceSite } from '@/testing/practice-site'
import { siteOrigins, staysOnSite } from './util/redirects'

const qx = bootForTest()
await qx.$qxApp.ready()
await qx.$qxFS.writeFile('essay.txt', 'my essay')
const other = await openPracticeSite()
const url = `${practiceSite.url}/moved.php`

afterEach(() => Promise.all([practiceSite.reset(), other.reset()]))

/**
 * Functions, so that each request starts inside its test, after the redirect has been set up.
 */
const posts = {
  request: () => qx.$qxHttp.post(url, { wstoken: 'secret' }),
  'synchronous request': () => qx.$qxHttp.requestSync({ method: 'POST', url, data: 'secret' }),
  upload: () =>
    qx.$qxEmulatorFileTransfer.upload('essay.txt', url, { params: { token: 'secret' } }),
}

test.each(Object.entries(posts))('the %s is redirected only within its site', async (_, post) => {
  const target = `${other.url}/login/token.php`
  // Another host name for the same server: it counts as foreign, yet a request that wrongly
  // followed the redirect would still be recorded by `other`.
  const foreign = target.replace('127.0.0.1', 'localhost')
  // Status 307 keeps method and body, so following it would pass the secret on.
  await practiceSite.fault({ on: 'moved.php', status: 307, location: foreign })
  // The async wrapper turns an exception of the synchronous request into a rejection, so one
  // expectation fits all three.
  await expect(async () => post()).rejects.toBeDefined()
  expect(await other.requests()).toEqual([])

  await practiceSite.fault({ on: 'moved.php', status: 307, location: target })
  await post()
  expect(await other.requests()).toMatchObject([{ method: 'POST' }])
})

test('a captive portal’s page is not stored in place of a file', async () => {
  await practiceSite.fault({
    on: 'notes.',
    status: 302,
    location: `${other.url}/info/library.html`,
  })
  const download = (name: string) =>
    qx.$qxEmulatorFileTransfer.download(`${practiceSite.url}/${name}?a=1`, name)
  await expect(download('notes.pdf')).rejects.toMatchObject({ code: -1 })
  await expect(qx.$qxFS.getFile('notes.pdf')).rejects.toMatchObject({ code: 1 })
  // The same redirect is accepted here, since a web page is a plausible content for an HTML file.
  await download('notes.html')
})

test.each([
  ['http://a.org/x', 'http://a.org http://www.a.org https://a.org https://www.a.org'],
  ['https://www.a.org:8443/x', 'https://www.a.org:8443 https://a.org:8443'],
  ['https://10.0.0.1/x', 'https://10.0.0.1'],
])('the site of %s is %s', (url, origins) => {
  expect(siteOrigins(url).join(' ')).toBe(origins)
})

test.each([
  ['http://a.org:8080', 'https://a.org', true],
  ['http://a.org', 'https://www.a.org', true],
  ['http://a.org', 'https://b.org', false],
  ['https://a.org', 'http://a.org', false],
])('a POST that is sent from %s to %s arrives: %s', (from, to, expected) => {
  expect(staysOnSite(from, new URL(to))).toBe(expected)
})
