import { h, reactive } from 'vue'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { Services } from '@/kernel/services'
import { isLocalFile } from '@/core/files/addresses'
import { signInStudent } from '@/core/filepool/testing'
import { bootForTest } from '@/testing/boot'
import { mountForTest } from '@/testing/mount'
import { checkForm } from '../forms'
import { toLinkUrl } from './link-url'
import QxRichTextEditor from './QxRichTextEditor.vue'

let qx: Services

beforeEach(async () => {
  qx = bootForTest()
  await qx.$qxApp.ready()
  await qx.$qxLang.start()
})
afterEach(() => vi.restoreAllMocks())

const textbox = page.getByRole('textbox', { name: 'Message' })
const button = (name: string) => page.getByRole('button', { name, exact: true })

async function open(text: string) {
  const model = reactive({ text })
  const onTextChange = vi.fn()
  const props = { model, id: 'message', name: 'message', required: true, onTextChange }
  const host = mountForTest(qx, () =>
    h('form', { style: 'width: 700px', onSubmit: checkForm }, [
      h('label', { for: 'message' }, 'Message'),
      h(QxRichTextEditor, props),
    ]),
  )
  await expect.element(textbox).toBeVisible()
  const form = host.querySelector('form')!
  return { model, onTextChange, form, area: textbox.element() as HTMLElement }
}

async function typeAtStart(keys: string) {
  await page.getByText('Message').click()
  await userEvent.keyboard(`{Control>}{Home}{/Control}${keys}`)
}

function paste(area: HTMLElement, html: string) {
  const dataTransfer = new DataTransfer()
  dataTransfer.setData('text/html', html)
  const init = { inputType: 'insertFromPaste', dataTransfer, cancelable: true }
  area.dispatchEvent(new InputEvent('beforeinput', init))
}

test('a text that was only opened, or whose edit was undone, comes back unchanged', async () => {
  const text = `Bare <B class=a>text</B><br/>\r\n<!-- note -->`
  const { model, onTextChange } = await open(text)
  expect(document.activeElement).toBe(document.body)
  await typeAtStart('{ArrowRight}')
  await button('HTML source').click()
  await button('HTML source').click()
  expect(onTextChange).not.toHaveBeenCalled()
  await typeAtStart('x')
  expect(model.text).toContain('xBare')
  await userEvent.keyboard('{Control>}z{/Control}')
  expect(model.text).toBe(text)
})

test('offline, pooled files show, and an edit keeps all markup and the URLs of the site', async () => {
  const { siteId, file, practice } = await signInStudent(qx)
  const [image, video] = ['pond.jpg', 'paramecium.webm'].map((name) => file(name).fileurl)
  for (const url of [image, video]) await qx.$qxFilepool.downloadUrl(siteId, url)
  vi.spyOn(qx.$qxApp, 'isOnline').mockReturnValue(false)
  await practice.fault({ on: 'pluginfile', status: 500 })
  const rest = `<table class="data"><tbody><tr><td>1</td></tr></tbody></table>
    <p><span lang="en" class="multilang">Pond</span><span lang="es" class="multilang">Charca</span>
    <img alt="Pond" src="${image}"><video controls=""><source src="${video}"></video>
    <nolink>moss</nolink> <a href="https://ponds.example/" target="_blank">key</a>
    <iframe src="https://videos.example/1"></iframe><input name="message" required="">
    <math><semantics><mi>x</mi><annotation encoding="TeX">x</annotation></semantics></math></p>
    <style>p { color: red }</style>`
  const { model, area, form } = await open(`<p>Start</p>${rest}`)
  await expect.poll(() => area.querySelector('img')?.naturalWidth).toBeGreaterThan(0)
  await expect.poll(() => area.querySelector('video')?.readyState).toBeGreaterThan(0)
  expect(isLocalFile(area.querySelector('img')!.src)).toBe(true)

  await typeAtStart('Re')
  expect(model.text).toBe(`<p>ReStart</p>${rest}`)
  expect([...new FormData(form)]).toEqual([['message', model.text]])
})

test('what is pasted from another screen holds no token and no local URL', async () => {
  const { model, area } = await open('')
  const url = 'https://school.example/webservice/pluginfile.php/1/a.pdf'
  await textbox.click()
  const local = URL.createObjectURL(new Blob())
  paste(
    area,
    `<a href="${url}?token=abc">a</a><img src="${local}"><img src="${local}" target-src="data:,">`,
  )
  expect(model.text).toBe(`<p><a href="${url}">a</a><img src="data:,"></p>`)
})

const hostile = `<p onclick="alert(1)">Hostile</p><img src="data:," onerror="alert(2)">
  <script>alert(3)</script><a href="javascript:alert(4)">link</a><iframe srcdoc="alert(5)"></iframe>
  <span data-qx-tag="script">void 6</span><x-y onclick="alert(7)">custom</x-y>
  <style>form { display: none }</style>`

test.each(['opened', 'pasted', 'typed as source'])(
  'a hostile text is harmless when %s',
  async (way) => {
    // No content security policy applies here, so a handler that got through would run.
    const alert = vi.spyOn(window, 'alert').mockReturnValue()
    const { model, area, form } = await open(way === 'opened' ? hostile : '')
    if (way === 'pasted') {
      await textbox.click()
      paste(area, hostile)
    } else if (way === 'typed as source') {
      await button('HTML source').click()
      await textbox.fill(hostile)
      await button('HTML source').click()
    }
    await expect.element(form).toBeVisible()
    expect(area.textContent).toContain('Hostile')
    expect(area.innerHTML).not.toContain('alert')
    await typeAtStart('x')
    expect(model.text).not.toMatch(/alert|<script/)
    expect(alert).not.toHaveBeenCalled()
  },
)

test('cutting and pasting keeps the markup, and can be undone', async () => {
  const line = 'A <strong>bold</strong> <span lang="es">charca</span><img src="data:,">'
  const { model } = await open(`<p>${line}</p><p>End</p>`)
  await typeAtStart('{Shift>}{End}{/Shift}')
  await userEvent.cut()
  expect(model.text).not.toContain('bold')
  await userEvent.keyboard('{Control>}{End}{/Control}')
  await userEvent.paste()
  expect(model.text.replaceAll('&nbsp;', ' ')).toContain(`<p>End${line}</p>`)
  await userEvent.keyboard('{Control>}zz{/Control}')
  expect(model.text).toBe(`<p>${line}</p><p>End</p>`)
})

test('formats by keyboard', async () => {
  const { model } = await open('')
  await typeAtStart('one{Shift>}{Home}{/Shift}{Tab}{ArrowRight}{Enter}')
  expect(model.text).toBe('<p><em>one</em></p>')
  await expect.element(button('Italic')).toHaveAttribute('aria-pressed', 'true')
  await userEvent.keyboard('{Tab}{End}{ArrowLeft}{Enter}')
  expect(model.text).toBe('<p>one</p>')

  await userEvent.keyboard('{Tab}{ArrowRight}{ArrowRight}{ArrowRight}{Enter}ponds.example{Enter}')
  await expect.poll(() => model.text).toBe('<p><a href="https://ponds.example">one</a></p>')
  await button('Remove link').click()
  await page.getByRole('combobox').selectOptions('Heading')
  expect(model.text).toBe('<h3>one</h3>')
  await userEvent.keyboard('{End}{Enter}two')
  await page.getByRole('combobox').selectOptions('Paragraph')
  await button('Bulleted list').click()
  await userEvent.keyboard('{Enter}threee{Backspace}')
  expect(model.text.replaceAll('<br>', '')).toBe('<h3>one</h3><ul><li>two</li><li>three</li></ul>')
})

test('follows the model, and an emptied text fails a required field', async () => {
  const { model, form, area } = await open('<p>First</p>')
  model.text = '<p>Second</p>'
  await expect.element(textbox).toHaveTextContent('Second')
  await typeAtStart('{Control>}a{/Control}{Backspace}{Tab}')
  expect(model.text).toBe('')
  form.dispatchEvent(new Event('submit'))
  expect(document.activeElement).toBe(area)
})

test('with the rich editor switched off it is a plain textarea', async () => {
  vi.spyOn(qx.$qxUtil, 'isRichTextEditorEnabled').mockResolvedValue(false)
  const { model, form, area, onTextChange } = await open(hostile)
  expect(area).toBeInstanceOf(HTMLTextAreaElement)
  await typeAtStart('a{Enter}')
  expect(model.text).toBe(`a\n${hostile}`)
  expect(new FormData(form).get('message')).toBe(model.text)
  expect(onTextChange).toHaveBeenCalledTimes(2)
})

test.each([
  [' ponds.example:8080/a ', 'https://ponds.example:8080/a'],
  ['ana@school.example', 'mailto:ana@school.example'],
  ['#notes', '#notes'],
  ['javascript:alert(1)', undefined],
  ['two words', undefined],
  ['', undefined],
])('the link address %j becomes %j', (typed, url) => {
  expect(toLinkUrl(typed)).toBe(url)
})
