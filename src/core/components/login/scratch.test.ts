/*
 * Walks through sign-in screens against a practice site and saves pictures of them in a narrow and
 * a wide window. `cred` boots the application through `start` and enters a site address; the test
 * goes on from there, and `shot` takes the pictures. The tests marked with `skip` do not run.
 * Console output shows the current state or markup beside the pictures.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import '@/theme/theme.css'
import { mount } from '@/application'
import type { Services } from '@/kernel/services'
import { bootForTest } from '@/testing/boot'
import { openPracticeSite, practiceSite } from '@/testing/practice-site'

let qx: Services
const heading = (name: string) => expect.element(page.getByRole('heading', { name, exact: true }))
const wait = (ms: number) => new Promise((r) => setTimeout(r, ms))
/**
 * The hash is emptied before booting, or the application would find the route on which the
 * previous test ended.
 */
async function start() {
  history.replaceState(null, '', '#')
  qx = bootForTest()
  await mount(qx, document.body.appendChild(document.createElement('div')))
}
/**
 * Fixed pauses let the screen settle, first after the last action and again after each change of
 * size. The name `signup` gives `signup-400.png` and `signup-1200.png`.
 */
async function shot(name: string) {
  await wait(400)
  for (const [w, h] of [
    [400, 800],
    [1200, 800],
  ]) {
    await page.viewport(w, h)
    await wait(250)
    await page.screenshot({ path: `/work/main/node_modules/.shots/${name}-${w}.png` })
  }
}
/**
 * Typed keys go to whatever has the focus, so the heading must be visible before the address is
 * typed.
 */
async function cred(url = practiceSite.url) {
  await start()
  await heading('Connect to Kelvra').toBeVisible()
  await userEvent.keyboard(`${url}{Enter}`)
}
// Stored sites would outlive the test and change the screen on which the next one starts.
afterEach(async () => {
  for (const id of await qx.$qxSitesManager.getSitesIds()) await qx.$qxSitesManager.deleteSite(id)
  document.body.replaceChildren()
})

test.skip('policy', async () => {
  await cred()
  await heading('Log in').toBeVisible()
  await userEvent.keyboard(`leila{Tab}practice{Enter}`)
  await heading('Leila Haddad').toBeVisible()
  // The call is expected to fail before the policy is accepted, so its error is printed and does
  // not end the test.
  await qx.$qxSite
    .read('core_course_get_contents', { courseid: 2 })
    .catch((e) => console.warn('E', e))
  await wait(1500)
  await shot('policy')
  console.warn(qx.$qxNavigation.current?.name)
  await page.getByText('I understand and agree').click()
  await wait(1500)
  await shot('policy-after')
  console.warn(qx.$qxNavigation.current?.name)
})

test('signup', async () => {
  // The captcha is switched on before the application first asks the site for its settings.
  await practiceSite.change({ settings: { hasCaptcha: true } })
  await cred()
  await heading('Log in').toBeVisible()
  await page.getByText('Create new account').click()
  await heading('More details').toBeVisible()
  await wait(1000); console.warn([...document.querySelectorAll('label')].map((l) => l.outerHTML).join('\n'))
  await shot('signup'); return
  await userEvent.keyboard('student{Enter}')
  await shot('signup-faults')
  await page.getByRole('textbox', { name: 'Password' }).fill('longenough')
  await page.getByLabelText('Email address').fill('new@oakfield.example')
  await page.getByLabelText('Email (again)').fill('New@oakfield.example')
  await page.getByLabelText('First name').fill('Nora')
  await page.getByLabelText('Surname').fill('Lund')
  await page.getByLabelText('Enter the words above').fill('xx')
  await page.getByLabelText('I understand and agree').click()
  await userEvent.keyboard('{Enter}')
  await shot('signup-mail')
  await page.getByLabelText('Email (again)').fill('new@oakfield.example')
  await userEvent.keyboard('{Enter}')
  await wait(1000)
  await shot('signup-refused')
  console.warn(document.activeElement?.outerHTML.slice(0, 80))
})

test.skip('idp, browser', async () => {
  const academy = await openPracticeSite('academy')
  await cred(academy.url)
  await wait(1500)
  await shot('browser')
})
test.skip('reconnect', async () => {
  await cred()
  await heading('Log in').toBeVisible()
  await userEvent.keyboard(`teacher{Tab}practice{Enter}`)
  await heading('Amara Osei').toBeVisible()
  // Expiring the tokens after the sign-in makes the next call fail, which brings up the screen for
  // signing in again.
  await practiceSite.expireTokens()
  await qx.$qxSite
    .write('core_course_get_contents', { courseid: 2 })
    .catch((e) => console.warn('E', e))
  await wait(1500)
  await shot('reconnect')
})
