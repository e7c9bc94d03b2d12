/*
 * Runs the real frame in a browser against a practice site, to test the menu, the right-side
 * panel, sync warnings and changing the site. Each test calls `start`, which sets the window's
 * width, boots an application with two small screens and three menu entries, and signs in. The
 * tests then act through the page or through the services in `qx`. They share that variable, the
 * captured `grades` entry and the `stopCounting` mock, all of which belong to the latest `start`,
 * so a test has to call it before using them.
 */
import { defineComponent, h } from 'vue'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { schoolOutline } from 'ionicons/icons'
import '@/theme/theme.css'
import { useView } from '@/kernel/navigation/view'
import type { Services } from '@/kernel/services'
import { useServices } from '@/kernel/vue'
import { core } from '@/core'
import QxPage from '@/core/ui/page/QxPage.vue'
import { openFirstScreen } from '@/testing/application'
import { bootForTest } from '@/testing/boot'
import { practiceSite } from '@/testing/practice-site'
import { forgetSites, signIn } from '@/testing/signed-in'
import { contentLinks } from '../contentlinks'
import { emulator } from '../emulator'
import { login } from '../login'
import { settings } from '../settings'
import { user } from '../user'
import { sideMenu as sideMenuModule } from '.'
import type { SideMenuEntry } from './delegate'

/** The frame's own modules, without the features that add menu entries. */
const modules = [...core, emulator, login, contentLinks, sideMenuModule, settings, user]

let qx: Services
/**
 * The live object behind the Grades row. Tests write to it to play a feature whose unread count
 * arrives later.
 */
let grades: SideMenuEntry
/**
 * The cleanup function of the Grades entry. Its calls tell whether the entry was taken down, at
 * logout or by an unwanted new mount.
 */
const stopCounting = vi.fn()

/** A screen with a right-side panel, and one with a leave guard. */
const course = defineComponent(() => {
  const { $qxSideMenu: sideMenu } = useServices()
  const contents = defineComponent(() => () => h('p', 'Week 1'))
  // The panel is stored under the last visit in the navigation, so this relies on the course being
  // that visit during setup. It stays closed until the button toggles it.
  sideMenu.showRightSideMenu(contents)
  const button = () => h('button', { onClick: () => sideMenu.toggleRightSideMenu() }, 'Contents')
  return () => h(QxPage, { title: 'Course' }, button)
})
const essay = defineComponent(() => {
  const { $qxUtil: util } = useServices()
  // Leaving the essay opens a confirmation, so tests that merely want to go back from it pass
  // `force`.
  util.blockLeaveView(useView(), () => util.showConfirm('Leave the essay?'))
  return () => h(QxPage, { title: 'Essay' })
})

/**
 * The window gets its size before the application boots, so the frame mounts in the wanted layout.
 * States and menu entries are registered before the first screen opens. A second call within a
 * test acts like opening the program again.
 */
async function start(width: number, config = {}) {
  await page.viewport(width, 800)
  const $qxCourses = { isMyCoursesDisabledInSite: () => true }
  qx = bootForTest({ config, modules, services: { $qxCourses } })
  qx.$qxNavigation.states.add(
    { name: 'site.course', path: '/course', screen: async () => ({ default: course }) },
    { name: 'site.essay', path: '/essay', screen: async () => ({ default: essay }) },
  )
  const { $qxSideMenuDelegate: menu } = qx
  const entry = (title: string, state: string) => ({
    getController: () => (shown: SideMenuEntry) => {
      Object.assign(shown, { title, state, icon: schoolOutline })
    },
  })
  menu.registerNavHandler('essay', entry('Essay', 'site.essay'), 10)
  // Disappears when the site's disabled features contain `$qxSideMenuDelegate_off`, the name that
  // the delegate builds from this key.
  menu.registerNavHandler('off', entry('Switched off', 'site.essay'), 10)
  menu.registerNavHandler(
    'grades',
    {
      getController: () => (shown) => {
        Object.assign(shown, { title: 'Grades', state: 'site.course', loading: true })
        // Keeps the entry for the tests. Nothing here ends its loading state, so the spinner turns
        // until a test sets `loading` to false.
        grades = shown
        return stopCounting
      },
    },
    900,
  )
  await openFirstScreen(qx)
  await signIn(qx)
  await qx.$qxLoginHelper.goToSiteInitialPage()
}

const menu = () => page.getByRole('navigation', { name: 'Oakfield College' })
const row = (name: string | RegExp) => menu().getByRole('button', { name })
/**
 * Level 1 picks the heading of the screen, as its words may also stand in a menu row.
 */
const title = (name: string) => expect.element(page.getByRole('heading', { name, level: 1 }))

beforeEach(async () => {
  // The mock outlives a single test, so earlier calls would otherwise count in the next one.
  stopCounting.mockClear()
  // Switches the site's remote add-on off, since that has a menu entry, too.
  const functionsOff = ['tool_mobile_get_plugins_supporting_mobile']
  await practiceSite.change({ settings: { functionsOff } })
})

afterEach(() => forgetSites(qx))

test('the menu stands beside the screens and shows what the site offers', async () => {
  await practiceSite.change({
    settings: { config: { tool_mobile_disabledfeatures: '$qxSideMenuDelegate_off' } },
  })
  await start(1200)
  await expect.element(menu().getByText('Library')).toBeVisible()
  await expect.element(row('Grades')).toBeVisible()
  const labels = () => [...menu().element().querySelectorAll('[title]')].map((r) => r.textContent)
  // Grades comes before Essay because its priority of 900 beats 10, although it was registered
  // last. "Switched off" has to be absent.
  expect(labels().map((label) => label.trim())).toEqual([
    'Grades',
    'Essay',
    'Library',
    'Canteen',
    'Biology',
    'House rules',
    'College website',
    'Help',
    'Settings',
    'Change site',
  ])
  await expect.element(row('Grades').getByLabelText('Loading')).toBeVisible()
  // A plain write to the entry must reach the row: the spinner gives way to the badge, which then
  // is part of the row's accessible name, "Grades 3".
  Object.assign(grades, { loading: false, badge: 3 })
  await row('Grades 3').click()
  await title('Course').toBeVisible()
  await expect.element(row('Grades 3')).toHaveAttribute('aria-current', 'page')
  expect(page.getByRole('button', { name: 'Toggle menu' }).query()).toBeNull()

  await qx.$qxLang.changeCurrentLanguage('de')
  qx.$qxEvents.trigger('qx_language_changed')
  await expect.element(menu().getByText('Bibliothek')).toBeVisible()
  // The tests below look for English labels again.
  await qx.$qxLang.changeCurrentLanguage('en')
})

test('a long title leaves room for the badge', async () => {
  await start(1200)
  await expect.element(row('Grades')).toBeVisible()
  Object.assign(grades, {
    title: 'Grades of this year and of all before',
    loading: false,
    badge: 3,
  })
  // A ratio of 1 demands that the whole badge is in view, so a title that pushes it out even
  // partly fails.
  await expect.element(menu().getByText('3')).toBeInViewport({ ratio: 1 })
})

test('in a small window the menu opens from a button, where there is no way back', async () => {
  await start(400)
  // On a shared computer, the next user has to see whose account is open.
  const toggle = page.getByRole('button', { name: 'Toggle menu' })
  await expect.element(toggle).toHaveAccessibleDescription('Maya Lindqvist')
  await toggle.click()
  await userEvent.keyboard('{Escape}')
  await expect.element(menu()).not.toBeInTheDocument()
  await page.getByRole('button', { name: 'Toggle menu' }).click()
  await row('Grades').click()
  await title('Course').toBeVisible()
  await expect.element(menu()).not.toBeInTheDocument()

  await page.getByRole('button', { name: 'Toggle menu' }).click()
  await expect.element(menu()).toBeVisible()
  // Navigates from code and not by a tap on a row, so the open menu has to close because of the
  // navigation itself.
  await qx.$qxNavigation.go('site.essay')
  await title('Essay').toBeVisible()
  await expect.element(menu()).not.toBeInTheDocument()
  await expect.element(page.getByRole('button', { name: 'Back' })).toBeVisible()
  await expect.element(page.getByRole('button', { name: 'Toggle menu' })).not.toBeInTheDocument()

  // A wider window moves the entry, and must not mount it anew.
  await page.viewport(1200, 800)
  await expect.element(row('Grades')).toBeVisible()
  expect(stopCounting).not.toHaveBeenCalled()
})

test('a screen has its panel for as long as it is visible', async () => {
  await start(1200)
  await row('Grades').click()
  const contents = page.getByText('Week 1')
  await expect.element(contents).not.toBeVisible()
  await page.getByRole('button', { name: 'Contents' }).click()
  await expect.element(contents).toBeVisible()
  // The start of a navigation to a state with a two-part name closes the panel. The panel itself
  // stays stored under the visit of the course, so after going back it is there again, but needs
  // another click to open.
  await qx.$qxNavigation.go('site.essay')
  await expect.element(contents).not.toBeInTheDocument()
  await qx.$qxNavigation.back(1, { force: true })
  await page.getByRole('button', { name: 'Contents' }).click()
  await expect.element(contents).toBeVisible()
})

test('a warning about waiting work stands below the main screens until its user closes it', async () => {
  await start(400)
  const siteId = qx.$qxSite.getId()!
  const essay = { component: 'qxaModEssay', id: 1 }
  // The message is HTML, so its entity has to appear on the screen as a plain "&".
  await qx.$qxSyncWarnings.add(essay, siteId, 'Ponds &amp; moss was refused')
  const warning = page.getByText('Ponds & moss was refused').first()
  // With `root` the course becomes a main screen, which shows the warning. The essay then opens on
  // top of it and must not.
  await qx.$qxNavigation.go('site.course', {}, { root: true })
  await expect.element(warning).toBeVisible()
  await qx.$qxNavigation.go('site.essay')
  await expect.element(warning).not.toBeInTheDocument()
  await qx.$qxNavigation.back(1, { force: true })
  await expect.element(warning).toBeVisible()

  // The activity's own screen shows the warning in a dialog instead.
  expect(await qx.$qxSyncWarnings.show(siteId, [essay])).toBe(true)
  await expect.element(page.getByRole('alertdialog')).toHaveTextContent('Ponds & moss was refused')
  // One match means that the copy below the screen is gone while the dialog shows the same text.
  expect(page.getByText('Ponds & moss was refused').elements()).toHaveLength(1)

  // If the window is closed while the dialog is open, the warning comes back.
  await start(1200)
  await expect.element(warning).toBeVisible()
  await page.getByRole('button', { name: 'OK' }).last().click()
  await expect.element(warning).not.toBeInTheDocument()
  await expect.poll(() => qx.$qxSyncWarnings.hasUnseen(siteId)).toBe(false)
})

test('warnings that come by the dozen share two dialogs, and are shown to no other account', async () => {
  await start(400)
  const { $qxOverlays: overlays, $qxSyncWarnings: warnings } = qx
  const siteId = qx.$qxSite.getId()!
  const essays = Array.from({ length: 12 }, (_, id) => ({ component: 'qxaModEssay', id }))
  for (const each of essays) await warnings.add(each, siteId, `Essay ${each.id} was refused`)
  // Twelve requests at once may open one popup. Closing it brings up a single second one that has
  // to include the last essay, with the id 11, instead of eleven more dialogs in a row.
  await Promise.all(essays.map((each) => warnings.show(siteId, [each])))
  expect(overlays.popups).toHaveLength(1)
  overlays.popups[0].close('')
  await expect.poll(() => overlays.popups[0]?.content.body).toContain('Essay 11 was refused')
  expect(overlays.popups).toHaveLength(1)

  // The second popup is still open at this point. Logging out has to remove it, and a later
  // request for the same site must neither open another nor mark the warnings as seen.
  await qx.$qxSitesManager.logout()
  await warnings.show(siteId)
  expect(overlays.popups).toHaveLength(0)
  expect(await warnings.hasUnseen(siteId)).toBe(true)
})

test('changing the site runs the leave guard', async () => {
  await start(1200)
  await row('Essay').click()
  await title('Essay').toBeVisible()
  await row('Change site').click()
  await page.getByRole('button', { name: 'Cancel' }).click()
  await title('Essay').toBeVisible()
  // Cancelling has to stop the change before the logout, or the user would keep the essay on the
  // screen but lose the session.
  expect(qx.$qxSite.isLoggedIn()).toBe(true)

  await row('Change site').click()
  await page.getByRole('button', { name: 'OK' }).click()
  await title('Sites').toBeVisible()
  expect(qx.$qxSite.isLoggedIn()).toBe(false)
  // Exactly one call shows that the cancelled attempt left the menu entry alone and that the
  // logout cleaned it up once.
  expect(stopCounting).toHaveBeenCalledTimes(1)
})

test('a build for one school has the settings, and a way out for the next user', async () => {
  await start(1200, { siteurl: practiceSite.url })
  await expect.element(row('Settings')).toBeVisible()
  await expect.element(row('Change site')).toBeVisible()
})
