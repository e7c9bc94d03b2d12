import { beforeEach, expect, test } from 'vitest'
import type { Services } from '@/kernel/services'
import { bootForTest } from '@/testing/boot'
import {
  confirmStatus,
  confirmWrite,
  failWrite,
  isRefusal,
  lookUp,
  notOffered,
  refuseWrite,
  siteVerdict,
} from './failures'

let qx: Services

beforeEach(async () => {
  qx = bootForTest()
  await qx.$qxLang.start()
})

test.each<[string, () => unknown, boolean]>([
  ['a verdict of the site', () => siteVerdict('You cannot post in this forum.'), true],
  ['a verdict in an error record', () => ({ error: siteVerdict('Closed.'), errorcode: 'x' }), true],
  ['a refused write without a message', () => ({ wserror: true }), true],
  ['a lost write', () => ({ error: siteVerdict('Closed.'), wserror: false }), false],
  ['nothing', () => undefined, false],
  ['an empty verdict', () => siteVerdict(''), false],
  ['an unknown text', () => 'No space left on device', false],
  ['an unknown record', () => ({ errorcode: 'closed' }), false],
  ['one of our own texts', () => qx.$qxLang.instant('qx.core.errorsyncblocked'), false],
  ['an exception that reads like a verdict', () => new TypeError(siteVerdict('No x')), false],
  ['a file error that reads like one', () => ({ code: 1, message: siteVerdict('Gone') }), false],
])('%s: refused by the site or not', (_, failure, isRefused) => {
  expect(qx.$qxUtil.isWebServiceError(failure())).toBe(isRefused)
})

test.each<[string, () => unknown, boolean]>([
  ['a refusal', () => siteVerdict('You cannot see this.'), true],
  ['a function that the site lacks', () => notOffered('Not available.'), true],
  ['a failed write for that reason', () => ({ error: notOffered('None'), wserror: false }), true],
  ['nothing', () => undefined, true],
  ['a lost connection', () => 'No connection.', false],
  ['a programming error', () => new TypeError('x is undefined'), false],
])('a look-up that ends with %s finds nothing, or fails', async (_, failure, findsNothing) => {
  const reason = failure()
  const looking = lookUp(Promise.reject(reason))
  if (findsNothing) await expect(looking).resolves.toBeUndefined()
  else await expect(looking).rejects.toBe(reason)
})

test('our own text is no verdict even if the site once said the same', async () => {
  const key = 'qx.core.serverconnection'
  const text = siteVerdict(qx.$qxLang.instant(key))
  await expect(qx.$qxLang.translateAndReject(key).catch(failWrite)).rejects.toEqual({
    error: text,
    wserror: false,
  })
  expect(isRefusal(siteVerdict(text))).toBe(true)
})

test('only the least recently seen verdicts are forgotten', () => {
  siteVerdict('Once')
  for (let i = 0; i < 2000; i++) siteVerdict(i % 500 ? `Verdict ${i}` : 'Often')
  expect(['Once', 'Often', 'Verdict 1499'].map(isRefusal)).toEqual([false, true, true])
})

test.each<[object | undefined, boolean]>([
  [{ postid: 0 }, true],
  [{ warnings: [] }, true],
  [{ request_id: 'a1' }, false],
  [undefined, false],
])('the answer %j to a write is a refusal: %s', async (answer, wserror) => {
  const confirming = confirmWrite(answer as { postid?: number }, 'postid')
  await expect(confirming).rejects.toMatchObject({ wserror })
})

test.each([
  [{ status: false }, true],
  [{ status: 'fail', data: { reason: 'blocked' } }, false],
  [{ status: 200, data: {} }, false],
])('the answer %j of a function with a status is a refusal: %s', async (answer, wserror) => {
  const confirming = confirmStatus(answer as { status: boolean })
  await expect(confirming).rejects.toMatchObject({ wserror })
})

test('a refused write stays one, wrapped again or unwrapped', async () => {
  const failure = await refuseWrite('Too late')
    .catch(failWrite)
    .catch((failure) => failure)
  expect(failure).toEqual({ error: 'Too late', wserror: true })
  expect(isRefusal(failure.error)).toBe(true)
})
