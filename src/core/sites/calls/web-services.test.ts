/*
 * Checks web service calls, downloads and uploads by running the program's services against a
 * practice site, which can be told to fail in a given way and which reports the requests it
 * received. One set of services and one token serve the whole run, while the site is reset before
 * each test. What the client remembers by address, such as a wait after a 429, can therefore
 * outlive a test. For that reason the test that causes a long wait opens a site of its own.
 */
import { beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { Job } from '@/kernel/job'
import { core } from '@/core'
import { emulator } from '@/core/components/emulator'
import { bootForTest } from '@/testing/boot'
import { openPracticeSite, practiceSite } from '@/testing/practice-site'
import { Refusal } from '@/core/util/refusal'
import type { TransferProgress } from '../types'

const info = 'core_site_get_info'
const qx = bootForTest({ modules: [...core, emulator] })
const { url: siteurl } = practiceSite
let wstoken: string

beforeAll(async () => {
  await qx.$qxApp.ready()
  wstoken = (await practiceSite.signIn()).token
})

// The tests compare exact lists and counts of requests, so the reset has to empty the site's
// record of them. It must also leave `wstoken` valid, which is fetched only once.
beforeEach(() => practiceSite.reset())

const text = (key: string) => qx.$qxLang.translate(key)

test('fails at once without an address, a token or a connection', async () => {
  const unexpected = await text('qx.core.unexpectederror')
  await expect(qx.$qxWS.call(info, {}, { siteurl, wstoken: '' })).rejects.toBe(unexpected)
  const isOnline = vi.spyOn(qx.$qxApp, 'isOnline').mockReturnValue(false)
  const offline = await text('qx.core.networkerrormsg')
  await expect(qx.$qxWS.call(info, {}, { siteurl, wstoken })).rejects.toBe(offline)
  expect(qx.$qxWS.syncCall(info, {}, { siteurl, wstoken })).toEqual({
    error: true,
    message: offline,
  })
  await expect(qx.$qxWS.callAjax('x', {}, { siteurl })).rejects.toMatchObject({ available: 0 })
  await expect(qx.$qxWS.downloadFile(siteurl, 'tmp/x')).rejects.toBe(offline)
  isOnline.mockRestore()
  // The checks for a token and a connection come before the request is built, so none of these
  // calls may show up at the site.
  expect(await practiceSite.requests()).toEqual([])
})

test('after a 429 the calls are sent later, one after the other', async () => {
  const groupsOf = 'core_group_get_course_user_groups'
  await practiceSite.fault({ on: groupsOf, status: 429, retryAfter: 3, times: 1 })
  const warned = vi.spyOn(console, 'warn')
  onTestFinished(() => warned.mockRestore())
  const started = performance.now()
  const call = (courseid: number) => qx.$qxWS.call(groupsOf, { courseid }, { siteurl, wstoken })
  const first = call(2)
  // The warning is logged in the same step that starts the wait. Calls 3 and 4 must begin after
  // it: earlier, they would be sent directly instead of joining the queue behind call 2.
  await vi.waitFor(() => expect(warned).toHaveBeenCalledWith(expect.stringContaining('locked')))
  const answers = await Promise.all([first, call(3), call(4)])

  expect(answers).toEqual(Array(3).fill(expect.objectContaining({ groups: expect.any(Array) })))
  const courses = (await practiceSite.requests(groupsOf)).map(
    ({ parameters }) => (parameters as { courseid: string }).courseid,
  )
  // Course 2 appears twice: once for the request answered with 429, and once when it is sent again
  // from the head of the queue.
  expect(courses).toEqual(['2', '2', '3', '4'])
  // The wait takes 3000 ms, and the throttle lets 200 ms pass before each release, the first
  // included. The calls thus go at about 3200, 3400 and 3600 ms.
  expect(performance.now() - started).toBeGreaterThan(3000 + 3 * 200)
})

test('a site that wants no calls for long gets none, and fails them at once', async () => {
  // The throttle of a site lives as long as the services do. On the shared site, a wait of 900
  // seconds would make the calls of later tests fail.
  const limiting = await openPracticeSite()
  const account = { siteurl: limiting.url, wstoken: (await limiting.signIn()).token }
  await limiting.fault({ on: info, status: 429, retryAfter: 900, times: 1 })
  const serverConnection = await text('qx.core.serverconnection')
  // 900 seconds end long after a call's deadline of 30 seconds, so `enter` resolves with false at
  // once. The first call learns this from the 429, the second from the running wait, without a
  // request.
  for (let i = 0; i < 2; i++)
    await expect(qx.$qxWS.call(info, {}, account)).rejects.toBe(serverConnection)
  expect(await limiting.requests(info)).toHaveLength(1)
  // Throttles are kept by site URL, so another site still takes calls.
  expect(await qx.$qxWS.call(info, {}, { siteurl, wstoken })).toMatchObject({ username: 'student' })
})

test('a synchronous call returns the answer', async () => {
  const options = { siteurl, wstoken }
  expect(qx.$qxWS.syncCall(info, {}, options)).toMatchObject({ username: 'student' })
  await practiceSite.fault({ on: info, status: 500 })
  const failure = qx.$qxWS.syncCall(info, {}, options)
  expect(failure).toMatchObject({ error: true, message: expect.stringContaining('500') })
})

test('an error in the program is logged, though it looks like a lost connection', async () => {
  const logged = vi.spyOn(console, 'error').mockReturnValue()
  const { transport } = qx.$qxHttp
  onTestFinished(() => {
    qx.$qxHttp.transport = transport
    logged.mockRestore()
  })
  const options = { siteurl, wstoken }
  await practiceSite.fault({ cut: true })
  const lost = await qx.$qxWS.call(info, {}, options).catch((failure) => failure)
  const fail = () => {
    throw new TypeError('x is undefined')
  }
  // The asynchronous way rejects and the synchronous one throws, both with the same programming
  // error.
  qx.$qxHttp.transport = { send: async () => fail(), sendSync: fail }
  await expect(qx.$qxWS.call(info, {}, options)).rejects.toBe(lost)
  await expect(qx.$qxWS.callAjax(info, {}, options)).rejects.toMatchObject({ error: lost })
  expect(qx.$qxWS.syncCall(info, {}, options)).toEqual({ error: true, message: lost })
  // The spy was in place before the connection was cut, so exactly three entries also show that a
  // real loss logs no error here.
  expect(logged.mock.calls).toEqual(Array(3).fill([expect.any(String), expect.any(TypeError)]))
})

test('tells whether a site has a function that needs no token', async () => {
  const ask = (method: string, address = siteurl) =>
    qx.$qxWS.callAjax(method, {}, { siteurl: address })
  expect(await ask('tool_mobile_get_public_config')).toMatchObject({ wwwroot: siteurl })
  await expect(ask('no_such_function')).rejects.toMatchObject({ available: -1 })
  // `callAjax` turns a 404 into -1, like an unknown function, and any other failed request into 0.
  await expect(ask('x', `${siteurl}/nowhere`)).rejects.toMatchObject({ available: -1 })
  await practiceSite.fault({ refuse: { errorcode: 'other', message: 'Not now' }, times: 1 })
  await expect(ask('tool_mobile_get_public_config')).rejects.toEqual({
    error: new Refusal('Not now'),
    errorcode: 'other',
    available: 1,
  })
})

/** Where the site keeps a file of the signed-in user's course. */
async function findFile(extension: string): Promise<string> {
  const { files } = await practiceSite.state()
  const { area, path, name } = files.find(({ name }) => name.endsWith(`.${extension}`))!
  // No slashes are added between the parts, so `area` and `path` must bring their own. Only the
  // name is encoded.
  const address = `${siteurl}/webservice/pluginfile.php${area}${path}${encodeURIComponent(name)}`
  return `${address}?token=${wstoken}`
}

test('a download gets the extension that the site reports', async () => {
  const url = await findFile('pdf')
  const heard: TransferProgress[] = []
  const job = qx.$qxWS.downloadFile(url, 'tmp/handout', true)
  const file = await job.onProgress((progress) => heard.push(progress))
  expect(file).toMatchObject({ path: 'tmp/handout.pdf', extension: 'pdf', isFile: true })
  expect(await qx.$qxWS.getRemoteFileSize(url)).toBe(await qx.$qxFS.getFileSize('tmp/handout.pdf'))
  expect(heard.at(-1)).toMatchObject({ loaded: await qx.$qxFS.getFileSize('tmp/handout.pdf') })
  const plain = await qx.$qxWS.downloadFile(url, 'tmp/handout')
  expect(plain).toMatchObject({ path: 'tmp/handout', extension: '' })
})

// A vague type gives way to the extension in the URL, as with "sb3"; a telling one wins, so
// "Lecture.final" becomes a pdf. The "2" of "v1.2" has no letter and does not count as an
// extension, which leaves the last case without one.
test.each([
  ['Rocket.sb3', 'application/octet-stream', 'sb3'],
  ['Wings.sb3', 'text/html; charset=utf-8', 'sb3'],
  ['Plan.drawio', 'document/unknown', 'drawio'],
  ['Plan.drawio', 'text/xml; charset=utf-8', 'drawio'],
  ['Report v1.2', 'application/pdf', 'pdf'],
  ['Lecture.final', 'application/pdf', 'pdf'],
  ['Report v1.2', 'document/unknown', undefined],
])('"%s" of the type %s gets the extension %s', async (name, contentType, extension) => {
  const url = `${siteurl}/pluginfile.php/1/${encodeURIComponent(name)}?forcedownload=1`
  // The simulated transfer writes nothing, so the file must already lie under the temporary name,
  // the path plus ".tmp", for the final rename to find it.
  await qx.$qxFS.writeFile('tmp/program.tmp', 'a')
  const received = { ...(await qx.$qxFS.getFile('tmp/program.tmp')), size: 1, contentType }
  const transfer = new Job<typeof received, TransferProgress>(() => received)
  vi.spyOn(qx.$qxEmulatorFileTransfer, 'download').mockReturnValueOnce(transfer)
  const path = extension ? `tmp/program.${extension}` : 'tmp/program'
  expect(await qx.$qxWS.downloadFile(url, 'tmp/program', true)).toMatchObject({ path, extension })
})

test('a download that fails leaves what was there, and nothing else', async () => {
  await qx.$qxFS.removeDir('tmp')
  await qx.$qxFS.writeFile('tmp/notes.txt', 'mine')
  await expect(qx.$qxWS.downloadFile(`${siteurl}/none`, 'tmp/notes.txt')).rejects.toBeTruthy()
  expect(await qx.$qxFS.readFile('tmp/notes.txt')).toBe('mine')
  // The rename happens only after a complete download, and a failure removes "tmp/notes.txt.tmp".
  // The single entry is the older file.
  expect(await qx.$qxFS.getDirectoryContents('tmp')).toHaveLength(1)
})

test('sizes and types are asked apart, and types once', async () => {
  // An address that the browser's HTTP cache does not have.
  const url = `${await findFile('pdf')}&new`
  const ask = () => [qx.$qxWS.getRemoteFileSize(url), qx.$qxWS.getRemoteFileMimeType(url)]
  const [size, type] = await Promise.all([...ask(), ...ask()])
  expect([typeof size, type]).toEqual(['number', 'application/pdf'])
  await qx.$qxWS.getRemoteFileMimeType(url)
  // The four simultaneous questions join one HEAD request, and the later one is answered from the
  // remembered type. Sizes are not remembered: asking for one again here would send a second
  // request.
  expect(await practiceSite.requests('pluginfile')).toHaveLength(1)
  expect(await qx.$qxWS.getRemoteFileSize(`${siteurl}/none`)).toBe(-1)
  expect(await qx.$qxWS.getRemoteFileMimeType(`${siteurl}/none`)).toBe('')
})

test('uploads a file into a draft area', async () => {
  await qx.$qxFS.writeFile('tmp/essay.txt', 'My essay')
  // Without `fileArea` and `itemId`, the upload goes to the area "draft" with item 0, and the
  // answer names the item that holds the file.
  const options = { fileKey: 'file', fileName: 'essay.txt' }
  const target = { siteurl, token: wstoken }
  const stored = await qx.$qxWS.uploadFile('tmp/essay.txt', options, target)
  expect(stored).toMatchObject({ filename: 'essay.txt', itemid: expect.any(Number) })
  await practiceSite.change({ settings: { canUpload: false } })
  await expect(qx.$qxWS.uploadFile('tmp/essay.txt', options, target)).rejects.toThrow(
    'Uploads are switched off on this site.',
  )
})
