/*
 * Checks when a download needs a question and which one, and how repeated file names are found,
 * with the confirmation and the network state replaced on one shared set of services.
 */
import { beforeAll, expect, test, vi } from 'vitest'
import type { Services } from '@/kernel/services'
import { bootForTest } from '@/testing/boot'
import { confirmDownloadSize, hasRepeatedFilenames } from './file-checks'

let qx: Services
const showConfirm = vi.fn((_text: string) => Promise.resolve())
/**
 * Read by the mock at each call, so a row can set it after the spies are in place.
 */
let isLimited = false

beforeAll(async () => {
  qx = bootForTest()
  await qx.$qxLang.start()
  vi.spyOn(qx.$qxUtil, 'showConfirm').mockImplementation(showConfirm as never)
  vi.spyOn(qx.$qxApp, 'isNetworkAccessLimited').mockImplementation(() => isLimited)
})

const MiB = 1024 ** 2

// The 5 and 15 MiB rows lie on either side of the threshold for limited connections, the 15 and
// 100 MiB rows on either side of the general one.
test.each([
  [0, false, /unable to calculate/],
  [{ size: -1, total: true }, false, /unable to calculate/],
  [{ size: 0, total: true }, false, undefined],
  [{ size: 5 * MiB, total: false }, false, /at least.*5 MB/],
  [{ size: 5 * MiB, total: true }, true, undefined],
  [{ size: 15 * MiB, total: true }, true, /download 15 MB/],
  [{ size: 15 * MiB, total: true }, false, undefined],
  [{ size: 100 * MiB, total: true }, false, /download 100 MB/],
])(
  'a download of %j on a connection that is limited (%s) asks %s',
  async (size, limited, asked) => {
    isLimited = limited
    // Clears only the calls; the answer stays a consent.
    showConfirm.mockClear()
    await confirmDownloadSize(qx, size)
    expect(showConfirm).toHaveBeenCalledTimes(asked ? 1 : 0)
    if (asked) expect(showConfirm.mock.lastCall?.[0]).toMatch(asked)
  },
)

test('a duplicate file name is reported', () => {
  const files = [{ filename: 'a' }, { name: 'b' }, { name: 'a' }]
  expect(hasRepeatedFilenames(qx, files)).toBe('File name already exists: a')
  expect(hasRepeatedFilenames(qx, files.slice(0, 2))).toBe(false)
})
