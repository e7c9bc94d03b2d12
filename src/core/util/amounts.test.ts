import { beforeAll, expect, test, vi } from 'vitest'
import type { Services } from '@/kernel/services'
import { bootForTest } from '@/testing/boot'
import { formatPixelsSize, formatFloat, roundToDecimals, unformatFloat } from './numbers'
import { confirmDownloadSize, hasRepeatedFilenames, sumFileSizes } from './sizes'

let qx: Services
const showConfirm = vi.fn((_text: string) => Promise.resolve())
let isLimited = false

beforeAll(async () => {
  qx = bootForTest()
  await qx.$qxLang.start()
  vi.spyOn(qx.$qxUtil, 'showConfirm').mockImplementation(showConfirm as never)
  vi.spyOn(qx.$qxApp, 'isNetworkAccessLimited').mockImplementation(() => isLimited)
})

test.each([
  [1.234, 2, 1.23],
  [1.005, 2, 1.01],
  [2.5, 0, 3],
  [-2.5, 0, -2],
  ['0.125', 2, 0.13],
  [1e-7, 2, 0],
  [1e21, 2, 1e21],
])('%s with %i decimals is %s', (number, decimals, rounded) => {
  expect(roundToDecimals(number, decimals)).toBe(rounded)
})

test('numbers use the separator of the language', () => {
  qx.$qxLang.loadCustomStrings('qx.core.decsep|,|en')
  const typed = ['1,5', '1 000 000', ' 7 ', '   ', 'abc', null, undefined]
  expect(typed.map((text) => unformatFloat(qx, text))).toEqual([1.5, 1000, 7, '', false, '', false])
  expect([1.5, 0, undefined].map((number) => formatFloat(qx, number))).toEqual(['1,5', '0', ''])
  qx.$qxLang.clearCustomStrings()
})

test('sizes for styles are pixels unless they say otherwise', () => {
  expect(['50%', '3px', 320, '12.7', 'wide', undefined].map(formatPixelsSize)).toEqual([
    '50%',
    '3px',
    '320px',
    '12px',
    '',
    '',
  ])
})

const MiB = 1024 ** 2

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
    showConfirm.mockClear()
    await confirmDownloadSize(qx, size)
    expect(showConfirm).toHaveBeenCalledTimes(asked ? 1 : 0)
    if (asked) expect(showConfirm.mock.lastCall?.[0]).toMatch(asked)
  },
)

test('file lists are added up and searched for repeated names', () => {
  expect(sumFileSizes([{ filesize: 3 }, { filesize: 0 }])).toEqual({ size: 3, total: true })
  expect(sumFileSizes([{ filesize: 3 }, {}])).toEqual({ size: 3, total: false })
  const files = [{ filename: 'a' }, { name: 'b' }, { name: 'a' }]
  expect(hasRepeatedFilenames(qx, files)).toBe('File name already exists: a')
  expect(hasRepeatedFilenames(qx, files.slice(0, 2))).toBe(false)
})
