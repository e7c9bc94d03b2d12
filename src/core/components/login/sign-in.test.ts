import { defineComponent, h, type App } from 'vue'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import '@/theme/theme.css'
import { mount } from '@/application'
import type { Services } from '@/kernel/services'
import { bootForTest } from '@/testing/boot'
import { practiceSite } from '@/testing/practice-site'

let qx: Services
let app: App | undefined

/** Starts the application on an empty page, as a user does. */
async function start() {
  stop()
  history.replaceState(null, '', '#')
  qx = bootForTest()
  qx.$qxNavigation.states.add({ name: 'site.essay', path: '/essay', screen: async () => essay })
  const element = document.body.appendChild(document.createElement('div'))
  app = await mount(qx, element)
}

function stop() {
  app?.unmount()
  app = undefined
  document.body.replaceChildren()
}

const essay = { default: defineComponent(() => () => h('textarea', { 'aria-label': 'Essay' })) }

const heading = (name: string) => expect.element(page.getByRole('heading', { name, exact: true }))

async function signIn(username: string) {
  await heading('Connect to Kelvra').toBeVisible()
  await userEvent.keyboard(`${practiceSite.url}{Enter}`)
  await heading('Log in').toBeVisible()
  await userEvent.keyboard(`${username}{Tab}practice{Enter}`)
}

beforeEach(start)

afterEach(async () => {
  vi.restoreAllMocks()
  for (const id of await qx.$qxSitesManager.getSitesIds()) await qx.$qxSitesManager.deleteSite(id)
  stop()
  await practiceSite.reset()
})

test('a new user signs in by keyboard, and is back after a restart without a connection', async () => {
  await signIn('student')
  await heading('Maya Lindqvist').toBeVisible()

  vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false)
  await practiceSite.fault({ cut: true })
  await start()
  await heading('Maya Lindqvist').toBeVisible()
})

test('many calls with a worthless token ask once, and the user goes on where they were', async () => {
  await signIn('student')
  await heading('Maya Lindqvist').toBeVisible()
  await qx.$qxNavigation.go('site.essay')
  await page.getByLabelText('Essay').fill('Ponds in winter')

  await practiceSite.expireTokens()
  const calls = Array.from({ length: 6 }, (_, courseid) =>
    qx.$qxSite.write('core_course_get_contents', { courseid }),
  )
  const outcomes = await Promise.allSettled(calls)
  expect(outcomes.every(({ status }) => status === 'rejected')).toBe(true)
  await expect.element(page.getByLabelText('Password')).toHaveFocus()
  expect(qx.$qxNavigation.visits.map(({ name }) => name)).toEqual([
    'site.welcome',
    'site.essay',
    'qx_login.reconnect',
  ])

  await userEvent.keyboard('practice{Enter}')
  await expect.element(page.getByLabelText('Essay')).toHaveValue('Ponds in winter')
  await vi.waitFor(() => expect(qx.$qxNavigation.current?.name).toBe('site.essay'))
  await expect(qx.$qxSite.write('core_course_get_contents', { courseid: 2 })).resolves.toBeTruthy()
})
