import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { Configuration } from './configuration'
import { dayjs } from './util/dates'
import { bootForTest } from '@/testing/boot'

/**
 * A path that is not listed here is rejected by the fake HTTP service. Spanish lacks two of the
 * English keys on purpose, to exercise the fallback.
 */
const files: Record<string, Record<string, string>> = {
  'build/lang/en.json': {
    back: 'Back',
    size: '{{$a.size}} of {{total}}',
    onlyEnglish: 'Only English',
  },
  'build/lang/es.json': { back: 'Volver', 'qx.core.decsep': ',' },
  'addon/lang/es.json': { hello: 'Hola' },
}

/**
 * Boots a language service for a device with the given language. `stored` is the user's earlier
 * choice, and the returned settings map shows what the service writes.
 */
function makeLanguage(
  device: string,
  config: Partial<Configuration> = {},
  stored?: string,
  /** Returns a rejection to use in place of the response. */
  fault: () => Promise<never> | undefined = () => undefined,
) {
  const settings = new Map<string, unknown>(stored ? [['current_language', stored]] : [])
  const qx = bootForTest({
    config,
    services: {
      $qxHttp: {
        // The fault is asked for on each request, so a test can end an outage midway.
        get: async (url: string) =>
          fault() ?? (files[url] ? { data: files[url] } : Promise.reject()),
      },
      $qxConfig: {
        get: async (name: string, fallback: unknown) => settings.get(name) ?? fallback,
        set: async (name: string, value: unknown) => settings.set(name, value),
      },
      $qxEmulatorGlobalization: { getPreferredLanguage: async () => device },
    },
  })
  return { language: qx.$qxLang, settings }
}

// The tests share one document, so a direction set by an earlier test would otherwise leak into
// the next.
beforeEach(() => {
  document.documentElement.dir = ''
})

// The rows cover the order of precedence: the user's choice beats even a forced default, and the
// device's language beats an unforced one. A choice that the build lacks is passed over, so a
// stored `ko` on a French device gives `fr`.
test.each([
  ['the device, without its country', 'EN-GB', {}, undefined, 'en'],
  ['the device, when the build has its whole code', 'PT-BR', {}, undefined, 'pt-br'],
  ['the device, in its script', 'zh-Hant-HK', {}, undefined, 'zh-tw'],
  ['the device, in Latin letters', 'sr-Latn-RS', {}, undefined, 'sr-lt'],
  ['the device, in the usual script', 'sr', {}, undefined, 'sr-cr'],
  [
    'the default when it is forced',
    'fr',
    { forcedefaultlanguage: 'true', default_lang: 'es' },
    undefined,
    'es',
  ],
  ['what the user chose', 'fr', { forcedefaultlanguage: 'true' }, 'eu', 'eu'],
  ['the default when the build lacks that of the device', 'ko-KR', {}, undefined, 'en'],
  ['the device when the build lacks what the user chose', 'fr', {}, 'ko', 'fr'],
])('takes the language of %s', async (_, device, config, stored, expected) => {
  expect(await makeLanguage(device, config, stored).language.getCurrentLanguage()).toBe(expected)
})

test('a key that the language lacks shows in English, an unknown one as itself', async () => {
  const { language } = makeLanguage('es')
  await language.start()
  expect(language.instant('back')).toBe('Volver')
  expect(language.instant('onlyEnglish')).toBe('Only English')
  // The text comes from the English file, and its placeholders take both a nested value and a
  // plain one.
  expect(language.instant('size', { $a: { size: 3 }, total: 5 })).toBe('3 of 5')
  expect(language.instant('unknown')).toBe('unknown')
  await expect(language.translateAndReject('unknown')).rejects.toBe('unknown')
})

test('numbers have the decimal separator of the language', async () => {
  const { language } = makeLanguage('es')
  await language.start()
  // Only real numbers are changed: 1.5 gets the Spanish comma, while the string "2.5" keeps its
  // point.
  expect(language.instant('size', { $a: { size: 1.5 }, total: '2.5' })).toBe('1,5 of 2.5')
})

test('a failure waits for the texts, so that it never carries a bare key', async () => {
  const { language } = makeLanguage('es')
  // `start` is deliberately not called here; the rejection itself has to wait for the file.
  await expect(language.translateAndReject('back')).rejects.toBe('Volver')
})

test('a language file is retried until the connection returns', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  let isConnected = false
  // Status 0 stands for no response. The empty `catch` on the next line prevents an unhandled
  // rejection, as the promise is rejected before anyone requests a file.
  const noAnswer = Promise.reject({ status: 0 })
  noAnswer.catch(() => {})
  const { language } = makeLanguage('es', {}, undefined, () => (isConnected ? undefined : noAnswer))
  const started = vi.fn()
  void language.start().then(started)
  // Fake time lets several seconds of outage pass at once, and `start` must still be pending.
  await vi.advanceTimersByTimeAsync(5000)
  expect(started).not.toHaveBeenCalled()

  isConnected = true
  await vi.advanceTimersByTimeAsync(2000)
  expect(started).toHaveBeenCalled()
  expect(language.instant('back')).toBe('Volver')
})

test("a site's custom strings are not interpolated, and apply to their language only", async () => {
  const { language } = makeLanguage('es')
  await language.start()
  // Each line holds a key, a text and a language, and may end in either kind of line break. The
  // last one has no language and must not disturb the others.
  language.loadCustomStrings('back|Atrás {{$a}}|es\r\nback|Return|en\nbroken|line')
  expect(language.instant('back', { $a: 1 })).toBe('Atrás {{$a}}')
  expect(language.instant('back', {}, 'en')).toBe('Return')
  language.clearCustomStrings()
  expect(language.instant('back')).toBe('Volver')
})

test('changing the language is stored and sets the text direction', async () => {
  const { language, settings } = makeLanguage('es')
  await language.start()
  // There is no Arabic file in the table, yet the change still completes, is stored and turns the
  // page right-to-left.
  await language.changeCurrentLanguage('ar')
  expect(settings.get('current_language')).toBe('ar')
  expect(document.documentElement).toMatchObject({ lang: 'ar', dir: 'rtl' })
  // The folder is added while Arabic is shown, so its Spanish text has to arrive with the next
  // change of language.
  await language.registerLanguageFolder('addon/lang')
  await language.changeCurrentLanguage('es')
  expect(language.instant('hello')).toBe('Hola')
})

test('the language chosen last wins, whichever loads first', async () => {
  const { language } = makeLanguage('en')
  await language.start()
  // Both changes start without waiting for each other. The texts, the date library and the page
  // direction must all end up with the second.
  await Promise.all(['ar', 'en'].map((code) => language.changeCurrentLanguage(code)))
  expect([language.shown, dayjs.locale(), document.documentElement.dir]).toEqual([
    'en',
    'en',
    'ltr',
  ])
})
