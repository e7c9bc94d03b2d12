/*
 * Checks what the composer's field holds, and what it passes to `send`, when something interferes
 * with typing: an unfinished composition, a right-to-left page or the loss of the component. Refs
 * read in the render functions let a test render the composer again or remove it.
 */
import { defineComponent, h, nextTick, ref } from 'vue'
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { bootForTest } from '@/testing/boot'
import { compose } from '@/testing/compose'
import { mountForTest } from '@/testing/mount'
import QxComposer from './QxComposer.vue'

test('a word is sent while the keyboard still composes it', async () => {
  const send = vi.fn(async () => true)
  const placeholder = ref('Message')
  const render = () => h(QxComposer, { send, placeholder: placeholder.value, sendLabel: 'Send' })
  mountForTest(
    bootForTest(),
    defineComponent(() => render),
  )
  const field = page.getByRole('textbox')
  field.element().focus()
  await compose('Gru')
  // Forces a render in the middle of a word, which must not put an older value back into the
  // field.
  placeholder.value = 'Rendered again'
  await nextTick()
  await compose('Grüße')
  await expect.element(field).toHaveValue('Grüße')
  await page.getByRole('button', { name: 'Send' }).click()
  expect(send).toHaveBeenCalledExactlyOnceWith('Grüße')
  // The field is emptied because `send` resolved to true.
  await expect.element(field).toHaveValue('')
  await compose('Und')
  await expect.element(field).toHaveValue('Und')
})

test('on a right-to-left page an empty field shows its placeholder from right to left', async () => {
  const composer = h(QxComposer, {
    send: async () => true,
    placeholder: 'رسالة',
    sendLabel: 'Send',
  })
  mountForTest(bootForTest(), () => h('div', { dir: 'rtl' }, composer))
  const field = page.getByRole('textbox')
  const direction = () => getComputedStyle(field.element()).direction
  // An empty field with `dir="auto"` alone would be left-to-right.
  expect(direction()).toBe('rtl')
  await field.fill('See you at')
  await expect.poll(direction).toBe('ltr')
})

test('what was typed when the tab was discarded is there again', async () => {
  const isOpen = ref(true)
  const composer = () =>
    h(QxComposer, { send: async () => true, placeholder: 'Message', sendLabel: 'Send' })
  mountForTest(bootForTest(), () => isOpen.value && composer())
  const field = page.getByRole('textbox')
  await field.fill('See you at')
  document.dispatchEvent(new Event('visibilitychange'))
  // Copied before the composer is unmounted and put back afterwards, so nothing that unmounting
  // does to the storage affects the outcome.
  const kept = { ...sessionStorage }
  isOpen.value = false
  await nextTick()
  Object.assign(sessionStorage, kept)
  isOpen.value = true
  await expect.element(field).toHaveValue('See you at')
})
