/*
 * Checks the practice site itself: that scripts of another origin can use it, and that a change to
 * one site leaves another as it was.
 */
import { expect, test } from 'vitest'
import { openPracticeSite, practiceSite } from './practice-site'

const endpoint = '/webservice/rest/server.php?kelvrawsrestformat=json'

test('a cross-origin page can call the site and read Retry-After', async () => {
  const { token } = await practiceSite.signIn()
  const call = () =>
    fetch(practiceSite.url + endpoint, {
      method: 'POST',
      body: new URLSearchParams({ wstoken: token, wsfunction: 'core_site_get_info' }),
    })
  // The fault applies once, so the first call gets the 429 and the second succeeds; the site
  // records both.
  await practiceSite.fault({ on: 'core_site_get_info', status: 429, retryAfter: 2, times: 1 })

  const refused = await call()
  // Browsers hide this header from cross-origin scripts unless the server exposes it; `get` would
  // then return null.
  expect([refused.status, refused.headers.get('Retry-After')]).toEqual([429, '2'])
  expect(await (await call()).json()).toMatchObject({ username: 'student' })
  expect(await practiceSite.requests('core_site_get_info')).toHaveLength(2)
})

test('sites do not disturb each other', async () => {
  const other = await openPracticeSite('academy')
  await practiceSite.change({
    users: { 3: { firstname: 'Mia' }, 4: null },
    settings: { config: { numsections: '0' } },
  })

  const [changed, untouched] = await Promise.all([practiceSite.state(), other.state()])
  // Removing user 4, Amara, moves Oliver up into the third place.
  expect(changed.users.slice(1, 3).map(({ firstname }) => firstname)).toEqual(['Mia', 'Oliver'])
  expect(untouched.users.slice(1, 3).map(({ firstname }) => firstname)).toEqual(['Maya', 'Amara'])
  expect(changed.settings.config).toMatchObject({ numsections: '0', newsitems: '3' })
})
