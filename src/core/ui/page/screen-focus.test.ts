/*
 * Opens the application with four small screens and follows document focus as a keyboard user
 * would meet it. Courses is the start of each test, and its rows lead to the others: Biology for
 * scrolling and the way back, Search for a screen that focuses its own field, Survey for controls
 * that vanish or move. The tests wait for the focus to reach a title before they act, since a late
 * move to the title would undo a focus they set themselves.
 */
import { defineComponent, h, ref } from 'vue'
import { IonItem } from '@ionic/vue'
import { beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import '@/theme/theme.css'
import { useServices } from '@/kernel/vue'
import { useView } from '@/kernel/navigation/view'
import { modules } from '@/modules'
import { openApplication } from '@/testing/application'
import { bootForTest } from '@/testing/boot'
import QxPage from './QxPage.vue'

const courses = defineComponent(() => {
  const { $qxNavigation: navigation } = useServices()
  // The name doubles as the route, so Biology goes to test.biology; a new row needs a state of
  // that name in beforeEach.
  const row = (name: string) =>
    h('button', { onClick: () => navigation.go(`test.${name.toLowerCase()}`) }, name)
  return () => h(QxPage, { title: 'Courses' }, () => ['Biology', 'Search', 'Survey'].map(row))
})
/**
 * The tall paragraph makes the page overflow, and the position of Go shows whether it has
 * scrolled.
 */
const biology = defineComponent(
  () => () =>
    h(QxPage, { title: 'Biology' }, () => [h('button', 'Go'), h('p', { style: 'height: 5000px' })]),
)
const search = defineComponent(() => {
  useView().onEntered(() => document.querySelector('input')?.focus())
  return () => h(QxPage, { title: 'Search' }, () => h('input'))
})
/** A form that goes once it was sent, beside a field that stays. */
const survey = defineComponent(() => {
  const { $qxUtil: util } = useServices()
  const isSent = ref(false)
  const send = async () => void (isSent.value = true)
  const button = (name: string, onClick: () => unknown) => h('button', { onClick }, name)
  // Download shares its item with Map, which can take over the focus, while Send, Confirm and Skip
  // stand outside any item. The three also differ in how send is run: through perform, after a
  // confirmation, or directly.
  return () =>
    h(QxPage, { title: 'Survey' }, () => [
      h('input', { 'aria-label': 'Notes' }),
      h(IonItem, () => [button('Map', () => {}), !isSent.value && button('Download', send)]),
      button('Help', () => util.showModal('', 'Choose one.')),
      !isSent.value && [
        button('Send', () => util.perform(send, 'qx.core.error')),
        button('Confirm', () => util.showConfirm('Sure?').then(send)),
        button('Skip', send),
      ],
    ])
})

beforeEach(async () => {
  const qx = bootForTest({ modules: modules.filter(({ name }) => name !== 'qx.core.login') })
  // The screen resolves to an object with a default member, as the dynamic import of a component
  // would.
  const state = (name: string, screen: object) => ({
    name: `test.${name}`,
    path: `/${name}`,
    screen: async () => ({ default: screen }),
  })
  qx.$qxNavigation.states.add(
    { name: 'test', path: '/test' },
    state('courses', courses),
    state('biology', biology),
    state('search', search),
    state('survey', survey),
  )
  await openApplication(qx, '#/test/courses')
})

const heading = (name: string) => page.getByRole('heading', { name })
const button = (name: string) => page.getByRole('button', { name })

test('the focus starts on the title and returns to the row that opened the screen', async () => {
  await expect.element(heading('Courses')).toHaveFocus()
  // Tab moves from the title to the first row, Biology, and Enter opens it.
  await userEvent.keyboard('{Tab}{Enter}')
  await expect.element(heading('Biology')).toHaveFocus()
  await userEvent.keyboard('{Tab}')
  await expect.element(button('Go')).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  await expect.element(button('Biology')).toHaveFocus()
})

test('a screen that begins with a field keeps the focus there', async () => {
  await button('Search').click()
  await expect.element(heading('Search')).toBeVisible()
  await expect.element(page.getByRole('textbox')).toHaveFocus()
  // Waits for the frame in which a new screen would focus its title.
  await new Promise(requestAnimationFrame)
  await expect.element(page.getByRole('textbox')).toHaveFocus()
})

// A space on the title is treated as PageDown, which scrolls by 0.875 of the visible height, while
// ArrowDown scrolls by 40 pixels.
test.each(['{PageDown}', '{ArrowDown}', ' '])('"%s" scrolls a newly opened screen', async (key) => {
  await button('Biology').click()
  await expect.element(heading('Biology')).toHaveFocus()
  const top = () => button('Go').element().getBoundingClientRect().top
  const before = top()
  await userEvent.keyboard(key)
  // The key handler awaits the scrolling element before it scrolls, so the position has to be
  // polled.
  await expect.poll(top).toBeLessThan(before)
})

test.each([
  ['Send', '{Enter}', 'Survey'],
  // A second Enter would count as a double press, which dialogs ignore.
  ['Confirm', '{Enter} ', 'Survey'],
  ['Skip', '{Enter}', 'Survey'],
  ['Download', '{Enter}', 'Map'],
])('"%s" hands the focus to its row or the title when it goes', async (name, keys, standIn) => {
  await button('Survey').click()
  await expect.element(heading('Survey')).toHaveFocus()
  ;(button(name).element() as HTMLElement).focus()
  await userEvent.keyboard(keys)
  await expect.element(button(name)).not.toBeInTheDocument()
  await vi.waitFor(() => expect(document.activeElement!.textContent).toBe(standIn))
})

test('a control that a new version of its surroundings takes over keeps the focus', async () => {
  await button('Survey').click()
  await expect.element(heading('Survey')).toHaveFocus()
  const control = button('Help').element() as HTMLElement
  const surroundings = document.createElement('div')
  // Wraps the button in a div, then lets the button replace that div. The second move takes it out
  // of the document for a moment, so the browser drops the focus to the body, and it must come
  // back without a key or click.
  control.replaceWith(surroundings)
  surroundings.append(control)
  control.focus()
  surroundings.replaceWith(control)
  expect(document.activeElement).toBe(document.body)
  await expect.element(button('Help')).toHaveFocus()
})

test('the end of a dialog does not return to a field that the user has left', async () => {
  await button('Survey').click()
  await page.getByRole('textbox').click()
  // A tap on the text of the page takes the focus from the field like this.
  ;(document.activeElement as HTMLElement).blur()
  // The scripted click below does not move the focus to Help as a real one could, so no control
  // has it when the dialog opens, and the title is what remains afterwards.
  await new Promise(requestAnimationFrame)
  ;(button('Help').element() as HTMLElement).click()
  await page.getByRole('button', { name: 'OK' }).click()
  await expect.element(heading('Survey')).toHaveFocus()
})
