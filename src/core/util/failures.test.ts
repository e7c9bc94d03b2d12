/*
 * Pins down which failures count as a site's refusal, and what reads and writes make of them. The
 * tables feed bare errors, texts and records with `wserror` to the classification, to `lookUp` and
 * to `confirmWrite`. The last test sends one refusal through two handlers. The services are booted
 * anew before each test, with the language started so that texts can be looked up.
 */
import { beforeEach, expect, test } from 'vitest'
import type { Services } from '@/kernel/services'
import { bootForTest } from '@/testing/boot'
import { confirmWrite, failWrite, isRefusal, lookUp, refuseWrite } from './failures'
import { Refusal, SiteFault } from './refusal'

let qx: Services

beforeEach(async () => {
  qx = bootForTest()
  await qx.$qxLang.start()
})

// The failures are built by functions because `qx` is still unset when the table is read; it gets
// its value in `beforeEach`. In a record with `wserror` that flag decides, even against the
// `Refusal` inside it.
test.each<[string, () => unknown, boolean]>([
  ['a verdict of the site', () => new Refusal('You cannot post in this forum.'), true],
  ['a verdict in an error record', () => ({ error: new Refusal('Closed.'), errorcode: 'x' }), true],
  ['a refused write without a message', () => ({ wserror: true }), true],
  ['a lost write', () => ({ error: new Refusal('Closed.'), wserror: false }), false],
  ['nothing', () => undefined, false],
  ['a function that the site lacks', () => new Refusal('None', 'not-offered'), false],
  ['an unknown text', () => 'No space left on device', false],
  ['an unknown record', () => ({ errorcode: 'closed' }), false],
  ['one of our own texts', () => qx.$qxLang.instant('qx.core.errorsyncblocked'), false],
  ['an exception that reads like a verdict', () => new TypeError('No x'), false],
])('%s: refused by the site or not', (_, failure, isRefused) => {
  expect(qx.$qxUtil.isWebServiceError(failure())).toBe(isRefused)
})

// With `wserror: false` a plain refusal no longer counts, but "not-offered" still does, as
// `isAnswer` also looks at the kind of the wrapped error.
test.each<[string, () => unknown, boolean]>([
  ['a refusal', () => new Refusal('You cannot see this.'), true],
  ['a function that the site lacks', () => new Refusal('Not available.', 'not-offered'), true],
  [
    'a failed write for that reason',
    () => ({ error: new Refusal('None', 'not-offered'), wserror: false }),
    true,
  ],
  ['a list without the thing', () => new Refusal('', 'not-listed'), true],
  ['nothing', () => undefined, false],
  ['a refusal that must not count', () => ({ error: new Refusal('No'), wserror: false }), false],
  ['a fault of the site', () => new SiteFault('No database.'), false],
  ['a lost connection', () => 'No connection.', false],
  ['a programming error', () => new TypeError('x is undefined'), false],
])('a look-up that ends with %s finds nothing, or fails', async (_, failure, findsNothing) => {
  // Built once, so that `toBe` below can show that the very same value is passed on, not a wrapped
  // copy.
  const reason = failure()
  const looking = lookUp(Promise.reject(reason))
  if (findsNothing) await expect(looking).resolves.toBeUndefined()
  else await expect(looking).rejects.toBe(reason)
})

// A member that is present but empty, such as a postid of 0, is a refusal. With no member at all
// nothing is known, so `wserror` is false.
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
  // `toEqual` ignores the `advice` member, which `refuseWrite` sets to undefined here.
  expect(failure).toEqual({ error: new Refusal('Too late'), wserror: true })
  expect(isRefusal(failure.error)).toBe(true)
})
