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
  const { $qxContentLinkHandlerFactory: factory, $qxContentLinksHelper: links } = qx
  const essays = factory.createChild('/essay', '', true, {
    getActions: () => [{ action: (siteId) => links.goInSite('site.essay', {}, siteId) }],
  })
  qx.$qxContentLinksDelegate.registerLinkHandler('essays', essays)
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

/** Waits until a screen is open and the one before it has gone. */
async function openScreen(name: string) {
  await vi.waitFor(() => expect(qx.$qxNavigation.current?.name).toBe(name))
  await vi.waitFor(() => expect(document.querySelector('.qx-view-leave-active')).toBeNull())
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
    qx.$qxSite
      .write('core_course_get_contents', { courseid })
      .catch((error: unknown) => qx.$qxUtil.showErrorModal(error)),
  )
  await Promise.all(calls)
  await openScreen('qx_login.reconnect')
  await expect.element(page.getByRole('alertdialog')).not.toBeInTheDocument()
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

test('with two accounts on a site, a link asks whose it is, and one can go without the other', async () => {
  await signIn('student')
  await page.getByRole('button', { name: 'Sites' }).click()
  await page.getByRole('button', { name: 'Add a site' }).click()
  await signIn('teacher')
  await page.getByRole('button', { name: 'Sites' }).click()

  const link = encodeURIComponent(`${practiceSite.url}/essay`)
  qx.$qxURLDelegate.notify(`variruzududa://link=${link}`)
  await openScreen('qx_contentlinks.choosesite')
  await page.getByRole('button', { name: 'Maya Lindqvist' }).click()
  await openScreen('site.essay')
  expect(qx.$qxSite.getInfo()?.username).toBe('student')

  await qx.$qxLoginHelper.logoutToSites()
  await page.getByRole('button', { name: 'Edit' }).click()
  await page.getByRole('button', { name: 'Delete: Maya Lindqvist' }).click()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText('Maya Lindqvist')).not.toBeInTheDocument()
  await page.getByRole('button', { name: 'Amara Osei' }).click()
  await heading('Amara Osei').toBeVisible()
})

test('a refused sign-up keeps what was typed, and a good one waits for the letter', async () => {
  await heading('Connect to Kelvra').toBeVisible()
  await userEvent.keyboard(`${practiceSite.url}{Enter}`)
  await page.getByRole('button', { name: 'Create new account' }).click()
  const field = (name: string) => page.getByRole('textbox', { name })
  await expect.element(field('Username')).toHaveFocus()
  await userEvent.keyboard('student{Enter}')
  await expect.element(page.getByText('Missing surname')).toBeVisible()

  const answers = {
    Password: 'long enough',
    'Email address': 'nora@oakfield.example',
    'Email (again)': 'Nora@oakfield.example',
    'First name': 'Nora',
    Surname: 'Lund',
  }
  for (const [name, answer] of Object.entries(answers)) await field(name).fill(answer)
  await page.getByRole('checkbox', { name: 'I understand and agree' }).click()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText('Emails do not match')).toBeVisible()
  await field('Email (again)').fill('nora@oakfield.example')
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText('This username already exists')).toBeVisible()

  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('alertdialog')).not.toBeInTheDocument()
  await field('Username').fill(' Nora ')
  await userEvent.keyboard('{Enter}')
  await heading('Success').toBeVisible()
  await openScreen('qx_login.credentials')
  expect((await practiceSite.state()).users.at(-1)).toMatchObject({ username: 'nora' })
})

test('whoever has not agreed to the policy is asked before they go on', async () => {
  await signIn('leila')
  await heading('Leila Haddad').toBeVisible()
  await expect(qx.$qxSite.read('core_course_get_contents', { courseid: 2 })).rejects.toBeTruthy()
  await page.getByRole('button', { name: 'I understand and agree' }).click()
  await openScreen('site.welcome')
  await expect(qx.$qxSite.read('core_course_get_contents', { courseid: 2 })).resolves.toBeTruthy()
})
