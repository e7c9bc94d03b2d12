/*
 * Tests general helpers of `$qxUtil` on the services that `bootForTest` sets up. These are booted
 * once and shared, with the language started first since its texts give the country names, so a
 * test that changes a setting has to undo it.
 */
import { beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import type { Services } from '@/kernel/services'
import { qxCoreSettingsRichTextEditor } from '@/core/settings'
import { bootForTest } from '@/testing/boot'

let qx: Services
beforeAll(async () => {
  qx = bootForTest()
  await qx.$qxLang.start()
})

test('operations can be destructured from the service', async () => {
  // Taken off the service, these functions lose their `this`, so they must not depend on it.
  const { getCountryName, resolveObject, isWebServiceError, formatFloat } = qx.$qxUtil
  expect(getCountryName('ES')).toBe('Spain')
  expect(formatFloat(1.5)).toBe('1.5')
  expect(resolveObject('$qxUtil')).toBe(qx.$qxUtil)
  expect(isWebServiceError({ wserror: true })).toBe(true)
})

test('countries are listed in the order of the texts', () => {
  const countries = qx.$qxUtil.getCountryList()
  // A sort by code would put `AL` before `AX`, and a plain string sort would put `Å` after `Z`.
  expect(Object.entries(countries).slice(0, 2)).toEqual([
    ['AF', 'Afghanistan'],
    ['AX', 'Åland Islands'],
  ])
  expect(qx.$qxUtil.getCountryName('XX')).toBe('XX')
})

test('the documentation is that of the release and the language', async () => {
  const page = async (...given: [string?, string?]) =>
    new URL(await qx.$qxUtil.getDocsUrl(...given)).pathname
  expect(await page()).toBe('/en/Mobile_app')
  expect(await page('3.5.2', 'Grades')).toBe('/35/en/Grades')
  // `2.3` gets no release folder, whereas `2.4` below gives `/24`.
  expect(await page('2.3')).toBe('/en/Mobile_app')
  // Holds for one call, so the language is `es` just for the next page.
  vi.spyOn(qx.$qxLang, 'getCurrentLanguage').mockResolvedValueOnce('es')
  expect(await page('2.4')).toBe('/24/es/Mobile_app')
})

test('only enabled text fields take keyboard input', () => {
  const fields = document.createElement('form')
  fields.innerHTML =
    '<input><input type="checkbox"><input type="email" disabled><textarea></textarea><select></select>'
  const typed = [...fields.children].filter(qx.$qxUtil.supportsInputKeyboard)
  expect(typed.map(({ localName }) => localName)).toEqual(['input', 'textarea'])
})

test('the rich text editor is enabled unless the user turned it off', async () => {
  // Registered before the change, so that the shared setting is removed even when an expectation
  // fails.
  onTestFinished(() => qx.$qxConfig.delete(qxCoreSettingsRichTextEditor))
  expect(await qx.$qxUtil.isRichTextEditorEnabled()).toBe(true)
  await qx.$qxConfig.set(qxCoreSettingsRichTextEditor, false)
  expect(await qx.$qxUtil.isRichTextEditorEnabled()).toBe(false)
})
