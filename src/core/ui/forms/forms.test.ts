/*
 * Exercises the form directives and controls in a real browser, with clicks and keys that fire
 * native events. `show` mounts a render function with the services that `beforeEach` has just
 * booted, and the tests then read the resulting DOM or the calls of a mock. Where a test changes
 * reactive state or types after mounting, it covers the update path of a directive and not just
 * its first run.
 */
import { defineComponent, h, reactive, withDirectives } from 'vue'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { Services } from '@/kernel/services'
import { bootForTest } from '@/testing/boot'
import { compose } from '@/testing/compose'
import { mountForTest } from '@/testing/mount'
import QxMultipleSelect from '../controls/QxMultipleSelect.vue'
import QxSearchbox from '../controls/QxSearchbox.vue'
import QxShowPassword from '../controls/QxShowPassword.vue'
import { checkForm, vQxAutoFocus, vQxAutoRows, vQxInputErrors, vQxMarkRequired } from '.'
import type { ErrorMessages } from './input-errors'

let qx: Services

// The expected messages are texts of the language service, so its start is awaited before a test
// mounts anything.
beforeEach(async () => {
  qx = bootForTest()
  await qx.$qxLang.start()
})

/**
 * The setup function returns `render` itself, so reactive state that it reads triggers a new
 * render, and with it the `updated` hooks of the directives.
 */
const show = (render: () => unknown) =>
  mountForTest(
    qx,
    defineComponent(() => render as never),
  )

// Each row gives a title, the input's properties, the messages passed to the directive and the
// text expected after submitting, where an empty text means no error. In the row with two errors,
// `x` breaks both the email type and the pattern. By default the email error would come first, but
// the order of the given messages decides, so `Not y.` wins.
test.each<[string, object, ErrorMessages | undefined, string]>([
  ['missing', { required: true }, undefined, 'Required'],
  ['missing, in own words', { required: true }, { required: 'Choose one.' }, 'Choose one.'],
  ['no address', { type: 'email', value: 'x' }, undefined, 'Invalid email address'],
  ['too small', { type: 'number', min: 10, value: 3 }, undefined, 'The minimum value is 10'],
  [
    'too early',
    { type: 'date', min: '2018-01-15', value: '2017-01-01' },
    undefined,
    'The minimum value is 01-15-2018',
  ],
  [
    'wrong in two ways, the caller knows which matters',
    { type: 'email', pattern: 'y', value: 'x' },
    { pattern: 'Not y.', email: 'No address.' },
    'Not y.',
  ],
  ['right', { type: 'email', value: 'a@b.org' }, undefined, ''],
])('what a form that was sent says of a field: %s', async (_, field, messages, text) => {
  // Without `novalidate` the browser would hold back the submit event of an invalid form, and the
  // directive would never learn of the attempt.
  const host = show(() =>
    h('form', { novalidate: true, onSubmit: (event: Event) => event.preventDefault() }, [
      withDirectives(h('div', [h('input', { name: 'field', ...field })]), [
        [vQxInputErrors, messages],
      ]),
      h('button', 'Send'),
    ]),
  )
  const item = host.querySelector('div')!
  // Even a field that is invalid from the start stays silent until the form is submitted.
  expect(item.textContent).toBe('')
  await page.getByRole('button', { name: 'Send' }).click()
  expect(item.textContent).toBe(text)
  expect(item.classList.contains('qx-input-has-errors')).toBe(!!text)
})

test('a validation message disappears when the field is corrected', async () => {
  const host = show(() =>
    h('form', { novalidate: true, onSubmit: (event: Event) => event.preventDefault() }, [
      withDirectives(h('label', [h('input', { name: 'field', required: true })]), [
        [vQxInputErrors],
      ]),
    ]),
  )
  host.querySelector('input')!.focus()
  // The form has no button, but Enter in its only text field submits it all the same.
  await userEvent.keyboard('{Enter}')
  expect(host.textContent).toBe('Required')
  // The letter fires an `input` event, on which the directive checks the validity again.
  await userEvent.keyboard('a')
  expect(host.textContent).toBe('')
})

test('submitting an invalid form focuses the first invalid field and describes the error', async () => {
  const send = vi.fn()
  const field = (name: string) =>
    withDirectives(h('div', [h('input', { name, 'aria-label': name, required: true })]), [
      [vQxInputErrors],
    ])
  // Vue attaches this listener before the `mounted` hooks add those of the directives. So
  // `checkForm` has already emptied a blank field when the directive reads its validity; in the
  // reverse order, the blanks would still count as valid.
  const onSubmit = (event: Event) => {
    event.preventDefault()
    if (checkForm(event)) send()
  }
  show(() =>
    h('form', { novalidate: true, onSubmit }, [field('name'), field('city'), h('button', 'Send')]),
  )
  await page.getByRole('textbox', { name: 'name' }).fill('Ana')
  const city = page.getByRole('textbox', { name: 'city' })
  // Two blanks satisfy `required` in the browser, so this covers the emptying in `checkForm`. As
  // the name is filled in, the city is the first invalid field.
  await city.fill('  ')
  await page.getByRole('button', { name: 'Send' }).click()
  await expect.element(city).toHaveFocus()
  await expect.element(city).toHaveAccessibleDescription('Required')
  expect(send).not.toHaveBeenCalled()
  await city.fill('Bergen')
  await userEvent.keyboard('{Enter}')
  expect(send).toHaveBeenCalledTimes(1)
})

test.each([
  ['nothing', undefined, 'user'],
  ['another field', 'password', 'password'],
])('a form opens with the focus in its field, unless the user has chosen: %s', (_, chosen, id) => {
  // The directive starts its timer on mounting, so the clock has to be replaced before `show`.
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  show(() => [
    withDirectives(h('input', { id: 'user' }), [[vQxAutoFocus]]),
    h('input', { id: 'password' }),
  ])
  // The focus moves after mounting, so it differs from what the directive remembered and counts as
  // the user's choice.
  if (chosen) document.getElementById(chosen)!.focus()
  // Matches the delay of the directive; a shorter step would end before it acts.
  vi.advanceTimersByTime(400)
  expect(document.activeElement?.id).toBe(id)
})

test('a text area grows with its text up to its rows, and shrinks again', async () => {
  const state = reactive({ text: '' })
  const host = show(() =>
    withDirectives(h('textarea', { value: state.text, rows: 1 }), [[vQxAutoRows, 4]]),
  )
  const area = host.querySelector('textarea')!
  const rowsOf = async (lines: number) => {
    // Setting the text from code fires no `input` event, so the rows can only follow through the
    // `updated` hook.
    state.text = Array(lines).fill('line').join('\n')
    await vi.waitFor(() => expect(area.value).toBe(state.text))
    return area.rows
  }
  // The calls run one after another on the same area: 12 lines stop at the maximum of 4 rows, and
  // 2 lines then have to shrink it from there.
  expect([await rowsOf(1), await rowsOf(3), await rowsOf(12), await rowsOf(2)]).toEqual([
    1, 3, 4, 2,
  ])
})

test('a label is marked while its field is required', async () => {
  const state = reactive({ isRequired: true })
  show(() => [
    withDirectives(h('label', { for: 'field' }, 'Name'), [[vQxMarkRequired, state.isRequired]]),
    h('input', { id: 'field' }),
  ])
  await expect.element(page.getByRole('textbox', { name: 'Name Required' })).toBeVisible()
  state.isRequired = false
  // Names match by substring unless `exact` is set, so `Name Required` would pass as well.
  await expect.element(page.getByRole('textbox', { name: 'Name', exact: true })).toBeVisible()
})

test('several options: what is saved counts, what is only ticked is kept', async () => {
  const options = ['a', 'b', 'c'].map((key) => ({ key, value: `${key}!`, selected: key !== 'b' }))
  const host = show(() => h(QxMultipleSelect, { title: 'Topics', name: 'topics', options }))
  const field = page.getByRole('button', { name: 'Topics' })
  const hidden = host.querySelector<HTMLInputElement>('input[type=hidden]')!
  await expect.element(field).toHaveTextContent('a!, c!')
  // The hidden field joins the keys of the selected options with `###`.
  expect(hidden.value).toBe('a###c')

  await field.click()
  await page.getByRole('checkbox', { name: 'b!' }).click()
  // Escape closes the choice without saving: the hidden value stays, while the tick on `b!` is
  // still there on reopening.
  await userEvent.keyboard('{Escape}')
  expect(hidden.value).toBe('a###c')
  await field.click()
  await expect.element(page.getByRole('checkbox', { name: 'b!' })).toBeChecked()
  await page.getByRole('button', { name: 'Save' }).click()
  await expect.element(field).toHaveTextContent('a!, b!, c!')
  // Saving also writes the choice back into the option objects that the caller passed in.
  expect([hidden.value, options[1].selected]).toEqual(['a###b###c', true])
})

test('a search waits for enough letters', async () => {
  const search = vi.fn()
  show(() => h(QxSearchbox, { submitAction: search, lengthCheck: 2 }))
  const field = page.getByRole('searchbox')
  await field.fill('a')
  await userEvent.keyboard('{Enter}')
  expect(search).not.toHaveBeenCalled()
  await field.fill('ab')
  await userEvent.keyboard('{Enter}')
  expect(search).toHaveBeenCalledExactlyOnceWith('ab')
  // A single Chinese character can be a whole word, so it is searched for despite the minimum of
  // 2.
  await field.fill('林')
  await userEvent.keyboard('{Enter}')
  expect(search).toHaveBeenLastCalledWith('林')
})

test('a tap searches for a word that the keyboard still composes', async () => {
  const search = vi.fn()
  const host = show(() => h(QxSearchbox, { submitAction: search }))
  host.querySelector('input')!.focus()
  // The composition is still open when the button is clicked, a state in which `v-model` would
  // normally not have the word yet.
  await compose('Berlin')
  await page.getByRole('button', { name: 'Search' }).click()
  expect(search).toHaveBeenCalledExactlyOnceWith('Berlin')
})

test('a tap far from the field whose text is still composed hits what it is meant for', async () => {
  const press = vi.fn()
  // Taller than the scrolling box of 200 pixels, so that the field and the button are never in
  // view together. Reaching the button scrolls the field away, and ending the composition could
  // scroll back to it in the middle of the click.
  const filler = h('div', { style: 'height: 1000px' })
  const button = h('button', { onClick: press }, 'Send')
  const style = 'height: 200px; overflow: auto'
  const host = show(() => h('div', { style }, [h('input'), filler, button]))
  host.querySelector('input')!.focus()
  await compose('Berlin')
  await page.getByRole('button', { name: 'Send' }).click()
  expect(press).toHaveBeenCalledOnce()
})

test('a password can be shown and hidden', async () => {
  const host = show(() =>
    h(QxShowPassword, () => h('input', { type: 'password', name: 'password' })),
  )
  // Looked up once, so the checks below also show that the same element changes its type and is
  // not replaced.
  const input = host.querySelector('input')!
  await page.getByRole('button', { name: 'Show' }).click()
  expect(input.type).toBe('text')
  await page.getByRole('button', { name: 'Hide' }).click()
  expect(input.type).toBe('password')
})
