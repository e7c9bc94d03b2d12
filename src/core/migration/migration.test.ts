/*
 * Runs the migration steps and the sites file against stored data of several ages, and checks what
 * is left in the stores, the files and localStorage. Many tests launch the application, plant old
 * records, launch again and call check() on the update manager, because stored data outlives a
 * launch while the services and the spies on them do not. `latest` holds the newest launch; the
 * reading helpers and the clean-up work on it, so a test that boots by itself must assign it. The
 * clean-up erases the applied version, so that the next test starts with its steps due.
 */
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { eggs, postsOnSite } from '@/addons/mod/forum/testing'
import { diary, pagesOnSite } from '@/addons/mod/wiki/testing'
import { boot } from '@/kernel/module'
import type { Services } from '@/kernel/services'
import { getPackageId } from '@/core/filepool/ids'
import type { SiteRecord } from '@/core/sites/accounts/stored-sites'
import { bootForTest, usualModules } from '@/testing/boot'
import { makeMachine } from '@/testing/machine'
import { practiceSite } from '@/testing/practice-site'
import { forgetSites, signIn } from '@/testing/signed-in'
import { mirrorSites, sitesFilePath } from './sites-file'
import { qxCoreVersionApplied, type MigrationStep } from './update-manager'

const discussions = 'qxa_mod_forum_offline_discussions'
const replies = 'qxa_mod_forum_offline_replies'
const events = 'calendar_events'
const oldPages = 'qxa_mod_wiki_new_pages'
const newPages = 'qxa_mod_wiki_new_pages_store'

const post = {
  forumid: 2,
  courseid: 2,
  userid: 3,
  name: 'Notes',
  message: '<p>Written long ago</p>',
}
const discussion = { ...post, subject: 'Newt', groupid: 1, timecreated: 1 }
const reply = { ...post, subject: 'Re: newt', postid: 1, discussionid: eggs, timecreated: 1 }
/**
 * The value 1 goes with the one file that a test puts into the folder of such a post.
 */
const attachments = { online: [], offline: 1 }

let latest: Services

/** A run of the application without its start-up processes and background tasks. */
async function launch(declare: (qx: Services) => void = () => {}): Promise<Services> {
  const $qxInitDelegate = {
    registerProcess() {},
    executeInitProcesses() {},
    // This promise never settles, so whatever waits for readiness stays idle. Tests therefore call
    // check() or mirrorSites themselves.
    ready: () => new Promise(() => {}),
  }
  const modules = [...usualModules, { name: 'test', configure: declare }]
  // Assigned before the awaits below, so that the clean-up reaches this run even if the rest of
  // the set-up fails.
  latest = bootForTest({ modules, services: { $qxInitDelegate } })
  await latest.$qxEmulatorManager.loadHTMLAPI()
  vi.spyOn(latest.$qxLocalNotifications, 'isAvailable').mockReturnValue(true)
  // Scheduling would store calendar events for each user who signs in.
  vi.spyOn(latest.$qxaCalendar, 'scheduleSiteEventsNotifications').mockResolvedValue()
  return latest
}

/**
 * These steps come on top of the ones that the usual modules register, which `migrate` relies on.
 */
const withSteps = (...steps: MigrationStep[]) =>
  launch((qx) => steps.forEach((step) => qx.$qxUpdateManager.registerStep(step)))

const applied = () => latest.$qxConfig.find(qxCoreVersionApplied)

/** Migrates, and waits for the accounts in the background too. */
async function migrate(): Promise<Services> {
  const qx = await launch()
  await qx.$qxUpdateManager.check()
  // check() can resolve while other accounts are still being migrated. The version is recorded
  // after the last of them, so its arrival marks the end of all work.
  await expect.poll(applied).toBe('2018')
  return qx
}

/** Two accounts; the student's is the current one. */
async function signInBoth(qx: Services) {
  // The order matters: the later sign-in becomes the current account. The result lists the student
  // first, so `[studentId]` picks the current account.
  const teacher = await signIn(qx, 'teacher')
  return [await signIn(qx), teacher]
}

/** Everything that the steps can touch of an account. */
async function storedOf(siteId: string) {
  const db = await latest.$qxSitesManager.getSiteDb(siteId)
  const pool = ['course_modules', 'filepool', 'files_links', 'filepool_packages']
  const read = async (store: string) => [store, await db.getAll(store)]
  // The account's own record lies in the application's database, the other stores in the database
  // of the site.
  const record = await latest.$qxApp.getDB().get<SiteRecord>('sites', siteId)
  const stores = await Promise.all([...pool, events, newPages, discussions, replies].map(read))
  return { ...Object.fromEntries(stores), config: record.config, loggedout: record.loggedout }
}

/** Stores two accounts with a record of every old format. */
async function storeOldData(): Promise<string[]> {
  const qx = await launch(({ $qxSitesFactory: factory }) =>
    factory.registerStores([{ name: oldPages, keyPath: 'title' }]),
  )
  const sites = await signInBoth(qx)
  const link = (component: string, componentId: number) => ({
    fileId: 'abc.jpg',
    component,
    componentId,
  })
  for (const site of sites) {
    // Blanked so that a config found after the run must have been put there since.
    await qx.$qxApp.getDB().change('sites', site.getId(), (it) => ({ ...it, config: undefined }))
    // Each store mixes records that must change with ones that must not. Of the modules 7, 8, 0
    // and 'x', only 7 ends as a package. The times 60, 30 and 0 get the ids 0, 1 and 2, and only
    // 60 changes, to -1. The page 'Nowhere' has subwiki 0 and is not carried over.
    await site.getDb().transact([
      { store: 'course_modules', put: [7, 8, 0, 'x'].map((id) => ({ id, status: 'downloaded' })) },
      { store: 'filepool', put: [{ fileId: 'abc.jpg', path: 'filepool/abc.jpg' }] },
      {
        store: 'files_links',
        put: [link('qxaModBook', 7), link('qxaModPage', 7), link('qxaModBook', 0)],
      },
      { store: events, put: [60, 30, 0].map((time, id) => ({ id, notificationtime: time })) },
      {
        store: oldPages,
        put: [
          { title: 'Newts', cachedcontent: '<p>Old</p>', subwikiid: diary.subwikiid },
          { title: 'Nowhere', cachedcontent: '', subwikiid: 0 },
        ],
      },
      { store: discussions, put: [{ ...discussion, subscribe: true, attachments: '' }] },
      { store: replies, put: [{ ...reply, attachments }] },
    ])
  }
  return sites.map((site) => site.getId())
}

async function sentPosts() {
  const posts = await postsOnSite('Written long ago')
  // Sorted, because the expectations compare the whole list and should not depend on the order in
  // which the site returns the posts.
  return posts.map(({ subject, files }) => [subject, files]).sort()
}

/**
 * Call it after `launch`, since it spies on that launch's services. Ionic's isPlatform reads its
 * platform list from the global `Ionic` object, so the stub decides which branch the phone steps
 * take.
 */
function pretendPhone(qx: Services, platform: string) {
  vi.spyOn(qx.$qxApp, 'isDevice').mockReturnValue(true)
  vi.stubGlobal('Ionic', { platforms: [platform] })
}

afterEach(async () => {
  // Real methods must be back before the deletions below, which would otherwise run into mocks
  // that reject, such as the one on the database's find.
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
  localStorage.clear()
  await forgetSites(latest)
  await latest.$qxApp.getDB().removeAll('current_site')
  await latest.$qxApp.getDB().removeAll('files_queue')
  await latest.$qxConfig.delete(qxCoreVersionApplied)
  await latest.$qxFS.removeUnusedFiles('', [])
})

test('old data of two accounts is migrated once, and a second run changes nothing', async () => {
  const siteIds = await storeOldData()
  const queued = { siteId: siteIds[0], fileId: 'def.pdf', priority: 0, added: 1 }
  await latest.$qxApp.getDB().insert('files_queue', queued)
  const qx = await migrate()

  const migrated = await Promise.all(siteIds.map(storedOf))
  for (const stored of migrated) {
    // Arrays must match in length too, so the empty course_modules and the single page prove that
    // nothing else is left. 'abc.jpg' has been split into the id 'abc' and the extension 'jpg'.
    expect(stored).toMatchObject({
      course_modules: [],
      filepool: [{ fileId: 'abc', extension: 'jpg' }],
      [events]: [-1, 30, 0].map((notificationtime) => ({ notificationtime })),
      [newPages]: [{ title: 'Newts', cachedcontent: '<p>Old</p>', subwikiid: diary.subwikiid }],
      config: { tool_mobile_forcelogout: expect.any(String) },
    })
    const status = { component: 'qxaModPage', componentId: 7, status: 'downloaded' }
    expect(stored.filepool_packages).toEqual([{ ...status, id: getPackageId('qxaModPage', 7) }])
  }
  expect(await qx.$qxApp.getDB().getAll('files_queue')).toMatchObject([{ fileId: 'def' }])

  // Without a recorded version every step is due again, now on data that is already converted.
  await qx.$qxConfig.delete(qxCoreVersionApplied)
  await migrate()
  expect(await Promise.all(siteIds.map(storedOf))).toEqual(migrated)
})

test('migrated work reaches the site, and is not queued again by another run', async () => {
  const [studentId] = await storeOldData()
  // The path matches the planted reply: forum 2, post 1, user 3.
  const folder = `${latest.$qxFS.getSiteFolder(studentId)}/offlineforum/2/reply_1_3`
  await latest.$qxFS.writeFile(`${folder}/newt.txt`, 'A newt')
  const qx = await migrate()
  await qx.$qxaModForumSync.syncAll(studentId)
  await qx.$qxaModWikiSync.syncAll(studentId)
  expect(await pagesOnSite('Newts')).toHaveLength(1)
  expect(await sentPosts()).toEqual([
    ['Newt', []],
    ['Re: newt', ['newt.txt']],
  ])

  // Everything has been sent by now, so a step that converted the same old record twice would show
  // up here as a new entry in a queue.
  await qx.$qxConfig.delete(qxCoreVersionApplied)
  await migrate()
  expect(await storedOf(studentId)).toMatchObject({ [newPages]: [], [replies]: [] })
})

test('old posts arrive once, with their attachments, also before any migration', async () => {
  const [studentId] = await storeOldData()
  // check() is not called in this test, so the sync meets the records in their old format.
  const qx = await launch()
  const site = await qx.$qxSitesManager.getSite(studentId)
  await site.getDb().insert(discussions, { ...discussion, subscribe: false, attachments })
  const folder = `${qx.$qxFS.getSiteFolder(studentId)}/offlineforum/2`
  await qx.$qxFS.writeFile(`${folder}/newdisc_1/pond.txt`, 'A pond')
  await qx.$qxFS.writeFile(`${folder}/reply_1_3/newt.txt`, 'A newt')
  await qx.$qxaModForumSync.syncAll(studentId)
  expect(await sentPosts()).toEqual([
    ['Newt', ['pond.txt']],
    ['Re: newt', ['newt.txt']],
  ])
  expect(await storedOf(studentId)).toMatchObject({ [discussions]: [], [replies]: [] })
})

test('data in the current format survives every step, on a phone too', async () => {
  const site = await signIn(await launch())
  // The current format nests these values under `options`; the old records hold `subscribe` and
  // `attachments` at the top level.
  const options = { discussionsubscribe: false, attachmentsid: attachments }
  await site.getDb().insert(discussions, { ...discussion, options })
  await site.getDb().insert(replies, { ...reply, options: {} })
  await latest.$qxaModWikiOffline.saveNewPage('Newts', '<p>New</p>', diary)
  // The step that clears the application's folder must skip it while an account is stored, or this
  // file would be lost.
  const attachment = `${latest.$qxFS.getSiteFolder(site.getId())}/offlineforum/newt.txt`
  await latest.$qxFS.writeFile(attachment, 'A newt')
  localStorage.setItem('qxCoreReportInBackground', '1')
  const before = await storedOf(site.getId())

  const qx = await launch()
  pretendPhone(qx, 'android')
  const error = vi.spyOn(console, 'error')
  await qx.$qxUpdateManager.check()
  // No polling is needed: the one account is the current one, and check() waits for that.
  expect(await applied()).toBe('2018')
  expect(await storedOf(site.getId())).toEqual(before)
  expect(await qx.$qxFS.readFile(attachment)).toBe('A newt')
  expect(localStorage.getItem('qxCoreReportInBackground')).toBe('1')
  expect(error).not.toHaveBeenCalled()
})

test('a wiki page that cannot be moved stays for the next start', async () => {
  const [studentId] = await storeOldData()
  const qx = await launch()
  const error = vi.spyOn(console, 'error').mockImplementation(() => {})
  vi.spyOn(qx.$qxaModWikiOffline, 'saveNewPage').mockRejectedValue(new Error('The disk is full.'))
  await qx.$qxUpdateManager.check()
  // A missing version counts as 0.
  const line = '$qxUpdateManager: Error applying update from 0 to 2018'
  await vi.waitFor(() => expect(error).toHaveBeenCalledWith(line))
  expect(await applied()).toBeUndefined()
  // A fresh launch has new services without the rejecting spy, so the page can be moved now.
  await migrate()
  expect((await storedOf(studentId))[newPages]).toHaveLength(1)
})

test('start-up waits for the current account only, the version for all of them', async () => {
  const [student, teacher] = await signInBoth(await launch())
  // Holds back the teacher's step until the test opens it. If check() waited for that account, the
  // test would hang.
  const gate = Promise.withResolvers<void>()
  const done: string[] = []
  const qx = await withSteps({
    version: 2018,
    othersInBackground: true,
    site: async () => ({
      async migrateSite(_qx, site) {
        if (site.getId() === teacher.getId()) await gate.promise
        done.push(site.getId())
      },
    }),
  })
  await qx.$qxUpdateManager.check()
  expect(done).toEqual([student.getId()])
  expect(await applied()).toBeUndefined()
  gate.resolve()
  await expect.poll(applied).toBe('2018')
})

// A step is due when its version is above the stored one and not above 2018, so 2019 runs in no
// row and a stored 391 skips step 391. A higher or unreadable version runs nothing and stays as it
// is.
test.each([
  { stored: undefined, due: [391, 2013, 2018], recorded: '2018' },
  { stored: '391', due: [2013, 2018], recorded: '2018' },
  { stored: 2013, due: [2018], recorded: '2018' },
  { stored: '2018', due: [], recorded: '2018' },
  { stored: '10000', due: [], recorded: '10000' },
  { stored: 'damaged', due: [], recorded: 'damaged' },
])('after version $stored the steps $due run', async ({ stored, due, recorded }) => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const ran: number[] = []
  const step = (version: number) => ({ version, app: async () => ran.push(version) })
  const qx = await withSteps(...[391, 2013, 2018, 2019].map(step))
  if (stored) await qx.$qxConfig.set(qxCoreVersionApplied, stored)
  await qx.$qxUpdateManager.check()
  expect(ran).toEqual(due)
  expect(await applied()).toBe(recorded)
})

test('no step runs when the applied version cannot be read', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const app = vi.fn()
  const qx = await withSteps({ version: 391, app })
  // Only the first lookup rejects; later ones, such as for the final expectation, reach the
  // database.
  vi.spyOn(qx.$qxApp.getDB(), 'find').mockRejectedValueOnce(undefined)
  await qx.$qxUpdateManager.check()
  expect(app).not.toHaveBeenCalled()
  expect(await applied()).toBeUndefined()
})

test('the last session is restored only after the migration', async () => {
  await signIn(await launch())
  // Boots without `launch`, because this test needs the real start-up processes and their order.
  const qx = (latest = bootForTest({ services: { $qxClock: makeMachine().clock } }))
  // Reads the version at the moment the session would be restored. If that read rejects,
  // toHaveResolved fails.
  const restore = vi.spyOn(qx.$qxSitesManager, 'restoreSession').mockImplementation(async () => {
    await qx.$qxConfig.get(qxCoreVersionApplied)
  })
  await qx.$qxApp.ready()
  expect(restore).toHaveResolved()
})

test('first-generation accounts leave localStorage only once they are stored', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const infos = { siteurl: practiceSite.url, username: 'student' }
  // The empty id is dropped without a warning, 'missing' has no entry of its own, and 'broken'
  // holds text that is not JSON.
  localStorage.setItem('sites', 'old,,missing,broken')
  localStorage.setItem('sites-old', JSON.stringify({ id: 'old', token: 'oldtoken', ...infos }))
  localStorage.setItem('sites-broken', '{')
  localStorage.setItem('qxCoreReportInBackground', '1')

  const failing = await launch()
  vi.spyOn(failing.$qxSitesManager, 'addSite').mockRejectedValue(undefined)
  await failing.$qxUpdateManager.check()
  // The failed addSite ends the import before its clearing loop, so all four keys remain and the
  // next run can try again.
  expect(localStorage).toHaveLength(4)
  expect(warn.mock.calls.flat()).toEqual([
    '$qxUpdateManager: Site missing not found in local storage. Ignoring.',
    '$qxUpdateManager: Site broken data is invalid. Ignoring.',
  ])

  const site = await (await migrate()).$qxSitesManager.getSite('old')
  expect([site.getToken(), site.getInfo()]).toEqual(['oldtoken', infos])
  // The loop spares keys that begin with 'qxCore'.
  expect(Object.keys(localStorage)).toEqual(['qxCoreReportInBackground'])
})

// On 'desktop' isDevice is still true, but neither platform matches, so there is no list of
// entries to keep and nothing is deleted.
test.each([
  { platform: 'android', left: ['cache', 'files'], cancels: 1 },
  { platform: 'ios', left: ['NoCloud'], cancels: 0 },
  { platform: 'desktop', left: ['NoCloud', 'cache', 'files', 'old'], cancels: 0 },
])('the first start on $platform leaves $left', async ({ platform, left, cancels }) => {
  const qx = await launch()
  const folders = ['NoCloud', 'cache', 'files', 'old']
  for (const folder of folders) await qx.$qxFS.writeFile(`${folder}/file.txt`, 'text')
  pretendPhone(qx, platform)
  const cancelAll = vi.spyOn(qx.$qxLocalNotifications, 'cancelAll')
  await qx.$qxUpdateManager.check()
  const names = (await qx.$qxFS.getDirectoryContents('')).map(({ name }) => name)
  expect(folders.filter((folder) => names.includes(folder))).toEqual(left)
  expect(cancelAll).toHaveBeenCalledTimes(cancels)
})

/**
 * Rejects while the file does not exist; expect.poll then simply tries again.
 */
const readSitesFile = async (): Promise<SiteRecord[]> =>
  JSON.parse(await latest.$qxFS.readFile(sitesFilePath))

test('the sites file follows the accounts and holds no token', async () => {
  const qx = await launch()
  mirrorSites(qx)
  await expect.poll(readSitesFile).toEqual([])
  const { token, privatetoken } = await practiceSite.signIn('teacher')
  // Hides tokens in a query, in a path and under a nested key; the note passed to addSite holds
  // one inside a sentence.
  const infos = {
    ...(await signIn(qx)).getInfo()!,
    userpictureurl: 'https://old.example/pluginfile.php/1/f1?token=expired0token&rev=1',
    mobilecssurl: `https://old.example/tokenpluginfile.php/${token}/style.css`,
    nested: [{ wstoken: 'another0token' }],
  }
  await qx.$qxSitesManager.addSite('other', infos.siteurl, token, infos, privatetoken, {
    note: `The key is ${privatetoken}.`,
  })
  qx.$qxEvents.trigger('qx_site_updated', 'other')
  // Both accounts show 'student', since the second one is stored with a copy of the student's
  // infos.
  const masked = { token: 'private', privatetoken: 'private', infos: { username: 'student' } }
  await expect.poll(readSitesFile).toMatchObject([masked, masked])
  const text = await qx.$qxFS.readFile(sitesFilePath)
  // '0token' is common to the two made-up tokens, so one search finds either.
  for (const secret of [token, privatetoken, qx.$qxSite.getToken(), '0token']) {
    expect(text).not.toContain(secret)
  }
  await qx.$qxSitesManager.deleteSite('other')
  await expect.poll(readSitesFile).toHaveLength(1)
  // Left to the clean-up, this deletion would start a write that outlives the test.
  await forgetSites(qx)
  await expect.poll(readSitesFile).toEqual([])
})

test('the sites file is rewritten after every start, also with no step due', async () => {
  // Records the version first, so that the boot below has no step due.
  const { $qxFS, qxCoreConfigConstants } = await migrate()
  await $qxFS.writeFile(sitesFilePath, '["stale"]')
  const { clock } = makeMachine()
  onTestFinished(() => clock.stopAll())
  latest = boot(usualModules, { qxCoreConfigConstants, $qxClock: clock })
  await latest.$qxApp.ready()
  expect(await readSitesFile()).toEqual(['stale'])
  // Matches the delay before the sites file is written. No account is stored, so the stale entry
  // gives way to an empty list.
  await clock.advance(1000)
  await expect.poll(readSitesFile).toEqual([])
})
