/*
 * Operates three controls in a browser as a user would, finding them by role. Each is mounted by a
 * render function that reads its value from a ref, and its update event writes that ref, so a
 * change goes out to the parent and returns as a prop. The group selector also gets a `choose`
 * mock, whose outcome decides whether the new group stays.
 */
import { h, ref } from 'vue'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { bootForTest } from '@/testing/boot'
import { mountForTest } from '@/testing/mount'
import QxGroupSelector from './QxGroupSelector.vue'
import QxNumberInput from './QxNumberInput.vue'
import QxTabs from './QxTabs.vue'

test('tabs are one tab stop, and the arrow keys wrap around', async () => {
  const tabs = ['Past', 'Current', 'Future'].map((label) => ({ id: label, label }))
  const selected = ref<string | number>('Current')
  const onUpdate = { 'onUpdate:modelValue': (id: string | number) => (selected.value = id) }
  mountForTest(bootForTest(), () =>
    h(QxTabs, { tabs, modelValue: selected.value, ...onUpdate }, () => h('button', 'Open')),
  )
  await page.getByRole('tab', { name: 'Current' }).click()
  // From `Current`, the first press reaches `Future` and the second wraps around to `Past`.
  await userEvent.keyboard('{ArrowRight}{ArrowRight}')
  await expect.element(page.getByRole('tab', { name: 'Past', selected: true })).toHaveFocus()
  // If the other tabs were tab stops too, this would focus `Current` and not the button in the
  // panel.
  await userEvent.keyboard('{Tab}')
  await expect.element(page.getByRole('tabpanel', { name: 'Past' }).getByText('Open')).toHaveFocus()
})

test('a number may have either decimal separator, and shows that of the language', async () => {
  const qx = bootForTest()
  const number = ref<string | number | null>(1.5)
  // Fixes the decimal comma, whatever language the test runs in.
  vi.spyOn(qx.$qxUtil, 'formatFloat').mockImplementation((value) => `${value}`.replace('.', ','))
  mountForTest(qx, () =>
    h(QxNumberInput, {
      modelValue: number.value,
      'onUpdate:modelValue': (value) => (number.value = value ?? null),
    }),
  )
  const input = page.getByRole('textbox')
  await expect.element(input).toHaveValue('1,5')
  const values: unknown[] = []
  // `1 000,` has a group space and a dangling separator, yet counts as 1000. `2,5 m` is no number,
  // so the model receives the text itself and the field is invalid.
  for (const typed of ['-2,50', '2.5', '1 000,', '2,5 m', '']) {
    await input.fill(typed)
    // The field must not reformat what is being typed, for example `-2,50` to `-2,5`.
    await expect.element(input).toHaveValue(typed)
    values.push([number.value, input.element().matches(':valid')])
  }
  expect(values).toEqual([
    [-2.5, true],
    [2.5, true],
    [1000, true],
    ['2,5 m', false],
    ['', true],
  ])
})

test('the group selector reverts to the last loaded group when loading fails', async () => {
  const qx = bootForTest()
  const showError = vi.spyOn(qx.$qxUtil, 'showErrorModalDefault').mockReturnValue()
  // The ids are the positions in the list, so `A` is 1.
  const groups = ['All', 'A', 'B', 'C'].map((name, id) => ({ id, name }))
  const info = { groups, separateGroups: true, visibleGroups: false }
  const group = ref<number | undefined>(0)
  const choose = vi.fn<(id: number) => Promise<unknown>>()
  mountForTest(qx, () =>
    h(QxGroupSelector, {
      info,
      choose,
      group: group.value,
      'onUpdate:group': (id) => (group.value = id),
    }),
  )
  const select = page.getByRole('combobox')

  choose.mockResolvedValueOnce(undefined)
  await select.selectOptions('A')
  // The user chooses B, which goes on loading, and then C, which fails: A, whose data is shown, comes back.
  choose.mockReturnValueOnce(new Promise(() => {})).mockRejectedValueOnce('Closed')
  await select.selectOptions('B')
  await select.selectOptions('C')
  await expect.element(select).toHaveValue('1')
  // An answer of `false` also means failure, but shows no error: the single one counted below
  // comes from the rejection.
  choose.mockResolvedValueOnce(false)
  await select.selectOptions('B')
  await expect.element(select).toHaveValue('1')

  // Going back to `A` must not load it again, so there are only the four calls the user made.
  expect(choose.mock.calls.flat()).toEqual([1, 2, 3, 2])
  expect([group.value, showError.mock.calls.length]).toEqual([1, 1])
})
