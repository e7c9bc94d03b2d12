/*
 * Drives the settings screens and their helper in a browser page, against a practice site. Before
 * each test an application is booted with one background task registered, and the tests steer
 * synchronisation through that task: the mock `send` is its work, and the flag `waits` says
 * whether something is still unsent. What is stored outlives an application, so the clean-up
 * removes the language and the signed-in sites again.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import '@/theme/theme.css'
import type { Services } from '@/kernel/services'
import { qxCoreEventOnlineStatusChanged } from '@/core/events'
import type { PeriodicTask } from '@/core/background/cron'
import { openFirstScreen } from '@/testing/application'
import { bootForTest } from '@/testing/boot'
import { practiceSite } from '@/testing/practice-site'
import { forgetSites, signIn } from '@/testing/signed-in'

let qx: Services
let waits: boolean
let send: ReturnType<typeof vi.fn<NonNullable<PeriodicTask['execute']>>>

/**
 * Also called in the middle of a test to imitate a restart: `qx` is replaced, while stored
 * settings and accounts stay. `send` must be assigned before this runs, because `register`
 * receives the function itself, whereas `waits` is read at each call and may change later.
 */
async function start() {
  qx = bootForTest()
  const hasWaitingWork = async () => waits
  // The huge interval is meant to keep the task from falling due by itself, so that calls of
  // `send` come from the synchronisation a test starts.
  qx.$qxCronDelegate.register('essays', { execute: send, hasWaitingWork, getInterval: () => 1e9 })
  await openFirstScreen(qx)
}

const heading = (name: string) => expect.element(page.getByRole('heading', { name, level: 1 }))

beforeEach(async () => {
  await page.viewport(400, 800)
  send = vi.fn()
  waits = false
  await start()
})

// Without deleting the language, the tests after the Spanish one would look for English labels in
// a Spanish interface.
afterEach(async () => {
  vi.restoreAllMocks()
  await qx.$qxConfig.delete('current_language')
  await forgetSites(qx)
})

test('a language change applies at once and survives a restart', async () => {
  await signIn(qx)
  await qx.$qxNavigation.go('site.qx_settings')
  await page.getByText('General').click()
  await page.getByRole('combobox', { name: 'Language' }).selectOptions('Español')
  // The label of the select itself has changed, with no reload in between.
  await expect.element(page.getByRole('combobox', { name: 'Idioma' })).toBeVisible()
  await page.getByRole('button', { name: 'Atrás' }).click()
  await heading('Ajustes').toBeVisible()

  // The second application has only the storage in common with the first, so a Spanish menu button
  // shows that the choice was read back from there.
  await start()
  await expect
    .element(page.getByRole('button', { name: 'Mostrar u ocultar el menú' }))
    .toBeVisible()
})

test('a synchronisation goes on while its screen is closed, and tells there what went wrong', async () => {
  // The test holds this promise, so the synchronisation stays under way until `run` is settled
  // below.
  const run = Promise.withResolvers<void>()
  send.mockReturnValue(run.promise)
  const site = await signIn(qx)
  const open = () => qx.$qxNavigation.go('site.qx_settings-synchronization', {}, { root: true })
  await open()
  await page.getByRole('button', { name: 'Synchronize now' }).click()
  await vi.waitFor(() => expect(send).toHaveBeenCalledWith(site.getId()))
  const button = page.getByRole('button', { name: 'Synchronize now' })
  await expect.element(button).toHaveAttribute('aria-disabled', 'true')
  await qx.$qxNavigation.go('site.qx_settings', {}, { root: true })
  // Waits until the old screen is gone. Otherwise the next check could find the button of the
  // closed screen and prove nothing about the reopened one.
  await expect.element(button).not.toBeInTheDocument()
  await open()
  await expect.element(button).toHaveAttribute('aria-disabled', 'true')

  // Rejecting without a reason leaves no specific message to show, so the general error text is
  // expected.
  run.reject()
  await expect.element(page.getByText(/^Error synchronizing the site data/)).toBeVisible()
  await page.getByRole('button', { name: 'OK' }).click()
  await expect.element(button).not.toHaveAttribute('aria-disabled')
})

test('a synchronisation says what is left, and what the site has refused', async () => {
  const site = await signIn(qx)
  await qx.$qxNavigation.go('site.qx_settings-synchronization')
  const synchronise = page.getByRole('button', { name: 'Synchronize now' })
  // `send` succeeds here but the task still reports waiting work, which must lead to a message of
  // its own rather than to plain success.
  waits = true
  await synchronise.click()
  await expect.element(page.getByText(/^Not everything has been sent yet/)).toBeVisible()
  waits = false
  const essay = { component: 'essays', id: 1 }
  // The warning is added while the task runs, as happens when a site turns down work that was sent
  // to it. The run itself does not fail.
  send.mockImplementation(() =>
    qx.$qxSyncWarnings.add(essay, site.getId(), 'The essay came too late'),
  )
  await synchronise.click()
  await expect.element(page.getByText('The essay came too late')).toBeVisible()
  await expect.element(page.getByText(/some of the work was not accepted/)).toBeVisible()
  await page.getByRole('button', { name: 'OK' }).click()
  // Polled, since the warnings may be marked as seen a moment after the click.
  await expect.poll(() => qx.$qxSyncWarnings.hasUnseen(site.getId())).toBe(false)
})

test('synchronising refreshes the site info, and needs a suitable connection', async () => {
  const site = await signIn(qx)
  const { $qxSettingsHelper: helper } = qx
  await expect(helper.synchronizeSite(false, site.getId())).rejects.toBeUndefined()
  // Taken before the name changes on the site. The checks below need this very object: its
  // `fullname` must be updated in place, and a later `getSites` must return the same record, so
  // that a screen holding it stays current.
  const record = (await helper.getSites())[site.getId()]
  await practiceSite.change({ users: { 3: { firstname: 'Mia' } } })
  await helper.synchronizeSite(false, site.getId())
  expect(record).toMatchObject({ fullname: 'Mia Lindqvist', synchronizing: false })
  expect((await helper.getSites())[site.getId()]).toBe(record)

  vi.spyOn(qx.$qxApp, 'isNetworkAccessLimited').mockReturnValue(true)
  // The spies add up. With `true` a limited connection is refused; the call after it passes
  // `false`, so the limit no longer matters and being offline is the reason for the refusal.
  await expect(helper.synchronizeSite(true, site.getId())).rejects.toMatch(/connect to a Wi-Fi/)
  vi.spyOn(qx.$qxApp, 'isOnline').mockReturnValue(false)
  await expect(helper.synchronizeSite(false, site.getId())).rejects.toMatch(/offline/)
})

test('the device information follows the connection', async () => {
  await signIn(qx)
  await qx.$qxNavigation.go('site.qx_settings-about')
  await expect.element(page.getByText('Online', { exact: true })).toBeVisible()
  vi.spyOn(qx.$qxApp, 'isOnline').mockReturnValue(false)
  // The spy changes only the answer of `isOnline`; the event is what tells the open screen to ask
  // again.
  qx.$qxEvents.trigger(qxCoreEventOnlineStatusChanged, false)
  await expect.element(page.getByText('Offline', { exact: true })).toBeVisible()
})

test('deleting downloads keeps what waits to be sent', async () => {
  const site = await signIn(qx)
  const { $qxFilepool: pool, $qxFS: files, $qxNavigation: navigation } = qx
  // Written straight into the site's folder, outside the file pool, like an attachment that waits
  // to be sent. The picture goes through the pool and can be downloaded again.
  const attachment = `${files.getSiteFolder(site.getId())}/offlineassign/essay.txt`
  await files.writeFile(attachment, 'Ponds in winter')
  const picture = site.getInfo()!.userpictureurl
  await pool.downloadUrl(site.getId(), picture)

  await navigation.go('site.qx_settings-spaceusage')
  await page.getByRole('button', { name: 'Delete site files' }).click()
  // `exact` is needed because "Delete" is also part of "Delete site files".
  await page.getByRole('button', { name: 'Delete', exact: true }).click()
  // The button disappears once the site has no downloads left, so waiting for this also waits for
  // the deletion before the files are checked.
  await expect
    .element(page.getByRole('button', { name: 'Delete site files' }))
    .not.toBeInTheDocument()
  expect(await pool.getFileStateByUrl(site.getId(), picture)).toBe('notdownloaded')
  expect(await files.readFile(attachment)).toBe('Ponds in winter')
})

test('notification preferences are those of one processor', () => {
  const { $qxSettingsHelper: helper } = qx
  const [mail, push] = [{ name: 'email' }, { name: 'push' }]
  const posts = { processors: [mail, push] }
  const grades = { processors: [mail] }
  // Asked for `push`, the first component keeps `posts` and loses `grades`, and the second is
  // dropped because nothing remains in it. The kept preference also gets `currentProcessor`, set
  // on the object that was passed in.
  const components = [{ notifications: [posts, grades] }, { notifications: [grades] }]
  expect(helper.getProcessorComponents('push', components)).toEqual([{ notifications: [posts] }])
  expect(posts).toHaveProperty('currentProcessor', push)

  expect(helper.getProcessor([mail, push], 'push')).toBe(push)
  // An unknown name falls back to the first processor, unless the third argument is `false`.
  expect(helper.getProcessor([mail, push], 'sms')).toBe(mail)
  expect(helper.getProcessor([mail, push], 'sms', false)).toBeUndefined()
})
