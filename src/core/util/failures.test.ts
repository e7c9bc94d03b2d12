import { beforeEach, expect, test } from 'vitest'
import type { Services } from '@/kernel/services'
import { bootForTest } from '@/testing/boot'

let qx: Services

beforeEach(async () => {
  qx = bootForTest()
  await qx.$qxLang.start()
})

const text = (key: string) => qx.$qxLang.instant(key)

test.each<[string, () => unknown, boolean]>([
  ['a text of the site', () => 'You cannot post in this forum.', true],
  ['a record of the site', () => ({ error: 'Closed.', errorcode: 'closed' }), true],
  ['a record without a text', () => ({ errorcode: 'closed' }), true],
  ['nothing', () => undefined, false],
  ['an empty text', () => '', false],
  ['an empty record', () => ({}), false],
  ['a lost connection', () => text('qx.core.networkerrormsg'), false],
  ['a lost connection in a record', () => ({ message: text('qx.core.serverconnection') }), false],
  ['an expired session', () => text('qx.core.lostconnection'), false],
  [
    'an upload without a connection',
    () => text('qx.fileuploader.errormustbeonlinetoupload'),
    false,
  ],
  ['an account that is not set up', () => text('qx.core.usernotfullysetup'), false],
  ['a policy to agree to', () => text('qx.login.sitepolicynotagreederror'), false],
  ['a key whose text was not there yet', () => 'qx.core.networkerrormsg', false],
  ['an exception', () => Object.assign(new TypeError('No x'), { line: 3 }), false],
  ['an exception in a record', () => ({ error: new TypeError('No x') }), false],
  ['a failed file operation in a record', () => ({ error: { code: 1 } }), false],
  ['a full disk', () => new DOMException('Full', 'QuotaExceededError'), false],
  ['a failed file operation', () => ({ code: 1 }), false],
  ['a failed transfer', () => ({ code: 3, source: 'a', target: 'b', http_status: 500 }), false],
  ['a lost main process', () => ({ code: 'CONNECTION', message: 'Failed to fetch' }), false],
  ['a request without an answer', () => ({ status: 0, statusText: '', data: '' }), false],
  ['a server that is busy', () => ({ status: 503, statusText: '', data: '<html>' }), false],
])('%s: refused by the site or not', (_, failure, isRefused) => {
  expect(qx.$qxUtil.isWebServiceError(failure())).toBe(isRefused)
})
