import { beforeEach, expect, test } from 'vitest'
import type { Services } from '@/kernel/services'
import { bootForTest } from '@/testing/boot'
import {
  asAbsence,
  asRefusal,
  confirmWrite,
  failWrite,
  isRefusal,
  lookUp,
  refuseWrite,
} from './failures'

let qx: Services

beforeEach(async () => {
  qx = bootForTest()
  await qx.$qxLang.start()
})

test.each<[string, () => unknown, boolean]>([
  ['a verdict of the site', () => asRefusal('You cannot post in this forum.'), true],
  ['a verdict in an error record', () => ({ error: asRefusal('Closed.'), errorcode: 'x' }), true],
  ['a refused write without a message', () => ({ wserror: true }), true],
  ['a lost write', () => ({ error: asRefusal('Closed.'), wserror: false }), false],
  ['nothing', () => undefined, false],
  ['an empty verdict', () => asRefusal(''), false],
  ['an unknown text', () => 'No space left on device', false],
  ['an unknown record', () => ({ errorcode: 'closed' }), false],
  ['one of our own texts', () => qx.$qxLang.instant('qx.core.errorsyncblocked'), false],
  ['an exception that reads like a verdict', () => new TypeError(asRefusal('No x')), false],
  ['a file error that reads like one', () => ({ code: 1, message: asRefusal('Gone') }), false],
])('%s: refused by the site or not', (_, failure, isRefused) => {
  expect(qx.$qxUtil.isWebServiceError(failure())).toBe(isRefused)
})

test.each<[string, () => unknown, boolean]>([
  ['a refusal', () => asRefusal('You cannot see this.'), true],
  ['a function that the site lacks', () => asAbsence('Not available.'), true],
  ['a failed write for that reason', () => ({ error: asAbsence('None'), wserror: false }), true],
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
  const text = asRefusal(qx.$qxLang.instant(key))
  await expect(qx.$qxLang.translateAndReject(key).catch(failWrite)).rejects.toEqual({
    error: text,
    wserror: false,
  })
  expect(isRefusal(asRefusal(text))).toBe(true)
})

test.each<[object | undefined, boolean]>([
  [{ postid: 0 }, true],
  [{ warnings: [] }, true],
  [{}, false],
  [undefined, false],
])('the answer %j to a write is a refusal: %s', async (answer, wserror) => {
  const confirming = confirmWrite(answer as { postid?: number }, 'postid')
  await expect(confirming).rejects.toMatchObject({ wserror })
})

test('a refused write stays one, wrapped again or unwrapped', async () => {
  const failure = await refuseWrite('Too late')
    .catch(failWrite)
    .catch((failure) => failure)
  expect(failure).toEqual({ error: 'Too late', wserror: true })
  expect(isRefusal(failure.error)).toBe(true)
})
