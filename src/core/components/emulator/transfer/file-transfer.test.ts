import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { Services } from '@/kernel/services'
import { bootForTest } from '@/testing/boot'
import { practiceSite } from '@/testing/practice-site'
import { takeCredentials } from './url-credentials'

const target = 'sites/transfers/picture.jpg'
const picture = `${practiceSite.url}/elsewhere/leaf.jpg`

let qx: Services

beforeEach(async () => {
  qx = bootForTest()
  await qx.$qxApp.ready()
  await qx.$qxFS.removeDir('sites/transfers').catch(() => {})
  await practiceSite.reset()
})

test('downloads a file and tells how far it is', async () => {
  const progress = vi.fn()
  const job = qx.$qxEmulatorFileTransfer.download(picture, target).onProgress(progress)
  const entry = await job
  const { size, type } = await entry.file()
  expect(type).toBe('image/jpeg')
  expect(progress).toHaveBeenLastCalledWith(expect.objectContaining({ loaded: size, total: size }))
})

test.each([
  [{ status: 404 }, { code: 1, http_status: 404 }],
  [{ status: 500 }, { code: 3, http_status: 500 }],
  [{ cut: true }, { code: -1 }],
])('a download that ends with %o leaves the file as it was', async (fault, failure) => {
  await qx.$qxFS.writeFile(target, 'old')
  await practiceSite.fault({ on: 'leaf.jpg', ...fault })
  const job = qx.$qxEmulatorFileTransfer.download(picture, target)
  await expect(job).rejects.toMatchObject(failure)
  expect(await qx.$qxFS.readFile(target)).toBe('old')
})

test('a download that is called off ends with the code 4', async () => {
  await practiceSite.fault({ on: 'leaf.jpg', speed: 1000 })
  const job = qx.$qxEmulatorFileTransfer.download(picture, target)
  job.onProgress(() => job.abort())
  await expect(job).rejects.toMatchObject({ code: 4 })
})

test('a download and an upload end when the site stays silent', async () => {
  await qx.$qxFS.writeFile('sites/transfers/copy.txt', 'my essay')
  const upload = `${practiceSite.url}/webservice/upload.php`
  for (const on of ['leaf.jpg', 'upload.php']) await practiceSite.fault({ on, hold: true })
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(async () => {
    vi.useRealTimers()
    await practiceSite.clearFaults()
  })
  const { $qxEmulatorFileTransfer: transfers } = qx
  const failures = [
    transfers.download(picture, target),
    transfers.upload('sites/transfers/copy.txt', upload),
  ].map((transfer) => transfer.catch((failure) => failure))
  for (const on of ['leaf.jpg', 'upload.php'])
    await vi.waitFor(async () => expect(await practiceSite.requests(on)).toHaveLength(1))
  // Twice the limit, which begins anew when the browser tells, perhaps only now, that the upload has left.
  await vi.advanceTimersByTimeAsync(61_000)
  expect(await Promise.all(failures)).toMatchObject([{ code: -1 }, { code: -1 }])
})

test('uploads a file under any name, after the fields of the form', async () => {
  await qx.$qxFS.writeFile('sites/transfers/copy.txt', 'my essay')
  const { token } = await practiceSite.signIn()
  const url = `${practiceSite.url}/webservice/upload.php`
  const answer = await qx.$qxEmulatorFileTransfer.upload('sites/transfers/copy.txt', url, {
    fileName: 'Сочинение “1”.txt',
    headers: { Connection: 'close' },
    params: { token, filearea: 'draft', itemid: '7' },
  })
  expect(answer).toMatchObject({ bytesSent: 8, responseCode: 200 })
  expect(JSON.parse(answer.response)).toMatchObject([{ filename: 'Сочинение “1”.txt', itemid: 7 }])
})

test('credentials of an address stay out of what the caller gave', async () => {
  const headers = {}
  const url = picture.replace('://', '://ann:secret@')
  await qx.$qxEmulatorFileTransfer.download(url, target, headers).catch(() => {})
  expect(headers).toEqual({})
  expect((await practiceSite.requests('leaf.jpg')).at(-1)?.headers).toMatchObject({
    authorization: `Basic ${btoa('ann:secret')}`,
  })
})

test('an upload of a missing file fails as the file does', async () => {
  const job = qx.$qxEmulatorFileTransfer.upload('sites/transfers/none', practiceSite.url)
  await expect(job).rejects.toMatchObject({ code: 1 })
})

test.each([
  ['https://ann:pä%20ss@site.example/a', 'https://site.example/a', 'ann:pä%20ss'],
  ['https://ann@site.example/a', 'https://site.example/a', 'ann'],
  ['https://@site.example/a', 'https://@site.example/a', undefined],
  ['https://site.example/a@b', 'https://site.example/a@b', undefined],
  [
    String.raw`https://site.example\@other.example/a`,
    String.raw`https://site.example\@other.example/a`,
    undefined,
  ],
  ['https://site.example?mail=a:b@c', 'https://site.example?mail=a:b@c', undefined],
])('moves the credentials of %s into a header', (given, url, credentials) => {
  const taken = takeCredentials(given)
  expect(taken.url).toBe(url)
  const encoded = taken.headers.Authorization?.replace('Basic ', '')
  const bytes = encoded && Uint8Array.from(atob(encoded), (character) => character.charCodeAt(0))
  expect(bytes ? new TextDecoder().decode(bytes) : undefined).toBe(credentials)
})
