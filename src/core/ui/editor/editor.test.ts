/*
 * Mounts the rich text editor in a browser page, drives it with key presses, clicks and clipboard
 * events, and compares the text that it writes into its model with the text it was given. The
 * usual path is `open`, which mounts the editor in a form and waits for it to load, then
 * `typeAtStart` or `paste` to make an edit, then an expectation on `model.text`. The services in
 * `qx` are shared by the helpers and booted anew before each test, so nothing may be mounted at
 * module level. Expectations on the edited area itself cover what the model does not show, such as
 * local files, previews and focus.
 */
import { h, reactive, ref } from 'vue'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { Services } from '@/kernel/services'
import { isLocalFile } from '@/core/files/addresses'
import { signInStudent } from '@/core/filepool/testing'
import { bootForTest } from '@/testing/boot'
import { mountForTest } from '@/testing/mount'
import { parseInertly } from '@/core/util/inert'
import { multiplying } from '../../../../practice-site/activities/page/multiplying.ts'
import { checkForm } from '../forms'
import { toLinkUrl } from './link-url'
import QxRichTextEditor from './QxRichTextEditor.vue'

/**
 * Assigned before each test. Spies are set on its services, so a test must set them before it
 * mounts whatever calls them.
 */
let qx: Services

beforeEach(async () => {
  qx = bootForTest()
  await qx.$qxApp.ready()
  await qx.$qxLang.start()
})
// Puts back the spied methods, including those of `window`, even if the test has failed halfway.
afterEach(() => vi.restoreAllMocks())

/**
 * A locator searches again at each use. It therefore finds whichever field bears the label at that
 * moment: the plain one, the rich area or the HTML source.
 */
const textbox = page.getByRole('textbox', { name: 'Message' })
/**
 * Without `exact`, a name would also match a button whose longer name contains it.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })

/**
 * Returns once `aria-busy` is false. `area` is the element that was the textbox at that moment, so
 * a test that switches to the HTML source has to ask `textbox` again to reach the source field.
 */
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
  // Until the editor has loaded, a plain field stands in for it.
  await expect
    .element(host.querySelector<HTMLElement>('[aria-busy]'))
    .toHaveAttribute('aria-busy', 'false')
  const form = host.querySelector('form')!
  return { model, onTextChange, form, area: textbox.element() as HTMLElement }
}

/**
 * Focuses the field by its label, so that the click hits no link, picture or formula in the text.
 * Control+Home then makes the caret's place certain before the keys are sent. `keys` may go on
 * moving it: `{End}z` types at the end of the first line.
 */
async function typeAtStart(keys: string) {
  await page.getByText('Message').click()
  await userEvent.keyboard(`{Control>}{Home}{/Control}${keys}`)
}

/**
 * Dispatches the event in which the editor handles pasted HTML. A synthetic event has no default
 * action, so whatever appears in the area was put there by the editor, not by the browser. The
 * area needs a caret beforehand.
 */
function paste(area: HTMLElement, html: string) {
  const dataTransfer = new DataTransfer()
  dataTransfer.setData('text/html', html)
  // Any web page can put HTML of the editor's own MIME type on the clipboard, too.
  dataTransfer.setData('text/x-edited-html', html)
  // The input type matters: the editor starts a new undo step for those that begin with
  // `insertFrom`.
  const init = { inputType: 'insertFromPaste', dataTransfer, cancelable: true }
  area.dispatchEvent(new InputEvent('beforeinput', init))
}

// The capital tag, the unquoted attribute, `<br/>` and the `\r\n` would all change if the text
// were serialised. The editor therefore keeps the given text beside its serialised form, and hands
// back the given one whenever the current value equals that form.
test('a text that was only opened, or whose edit was undone, comes back unchanged', async () => {
  const text = `Bare <B class=a>text</B><br/>\r\n<!-- note -->`
  const { model, onTextChange } = await open(text)
  expect(document.activeElement).toBe(document.body)
  // Moving the caret and looking at the source are no edits, so neither may report a change.
  await typeAtStart('{ArrowRight}')
  await button('HTML source').click()
  await button('HTML source').click()
  expect(onTextChange).not.toHaveBeenCalled()
  await typeAtStart('x')
  expect(model.text).toContain('xBare')
  // Undo brings the value back to the serialised form of the opened text, which is then exchanged
  // for the text as given, with its `\r\n` and capitals.
  await userEvent.keyboard('{Control>}z{/Control}')
  expect(model.text).toBe(text)
})

test('what was typed when the tab was discarded is there again, unless the form was closed', async () => {
  const [model, isOpen] = [reactive({ text: '<p>Start</p>' }), ref(false)]
  const editor = () => h(QxRichTextEditor, { model, label: 'Message' })
  const host = mountForTest(qx, () => isOpen.value && editor())
  // Toggles the editor and waits until a loaded one is there, or until it is gone, so that the
  // next step does not act on one that is still loading.
  const show = async (isShown: boolean) => {
    isOpen.value = isShown
    await expect.poll(() => !!host.querySelector('[aria-busy="false"]')).toBe(isShown)
  }
  await show(true)
  await textbox.click()
  await userEvent.keyboard('{Control>}{Home}{/Control}x')
  document.dispatchEvent(new Event('visibilitychange'))
  // Copied in the same task as the event, so the draft has to be stored by the time its listeners
  // return. Putting this copy back later imitates a discarded tab, which never got to close its
  // form.
  const kept = { ...sessionStorage }

  await show(false)
  // The typing has changed the model, so it is reset. If the reopened editor shows `xStart`, that
  // can only come from a kept draft.
  model.text = '<p>Start</p>'
  await show(true)
  expect(model.text).toBe('<p>Start</p>')

  await show(false)
  // The draft is back and the model still holds the text that the draft was based on, so it is
  // restored without a notice.
  Object.assign(sessionStorage, kept)
  await show(true)
  await expect.element(textbox).toHaveTextContent('xStart')
  expect(model.text).toBe('<p>xStart</p>')
  const notice = page.getByRole('alert')
  await expect.element(notice).not.toBeInTheDocument()

  // Somebody else has saved the text meanwhile.
  await show(false)
  Object.assign(sessionStorage, kept)
  // The draft was based on `Start`, not on this text. The draft still wins, but the user has to be
  // told what it would replace.
  model.text = '<p>Theirs</p>'
  await show(true)
  await expect.element(textbox).toHaveTextContent('xStart')
  await expect
    .element(notice)
    .toHaveTextContent(/Somebody has saved this text.*your version replaces/)

  // The form is for a new text now, since the earlier one has been sent.
  await show(false)
  Object.assign(sessionStorage, kept)
  model.text = ''
  await show(true)
  // `[^.]*\.$` allows a single full stop, at the very end. With an empty model there is nothing to
  // replace, so the second sentence of the notice must be missing.
  await expect.element(notice).toHaveTextContent(/Somebody has saved this text[^.]*\.$/)
})

// The area has to show local copies while the model keeps the site's URLs, so the two are checked
// separately.
test('offline, pooled files show, and an edit keeps all markup and the URLs of the site', async () => {
  const { siteId, file, practice } = await signInStudent(qx)
  const [image, video] = ['pond.jpg', 'paramecium.webm'].map((name) => file(name).fileurl)
  // Has to happen before the next two lines, which take away the connection and make the server
  // fail. Whatever loads after them comes from the pool.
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
  // The width stays 0 until the picture is decoded, and `readyState` stays 0 until the video's
  // metadata is there, so both show that the files were really read and not just that a URL was
  // set.
  await expect.poll(() => area.querySelector('img')?.naturalWidth).toBeGreaterThan(0)
  await expect.poll(() => area.querySelector('video')?.readyState).toBeGreaterThan(0)
  expect(isLocalFile(area.querySelector('img')!.src)).toBe(true)

  await typeAtStart('Re')
  expect(model.text).toBe(`<p>ReStart</p>${rest}`)
  // The text itself contains an input named `message`. It must not add a second entry to the form,
  // whose single entry is the whole text.
  expect([...new FormData(form)]).toEqual([['message', model.text]])
})

// Each row is already written the way the editor serialises a text, with quoted attributes,
// `open=""` and an explicit `<tbody>`. An edited text is serialised as a whole, so a new row with,
// say, `<br/>` would fail for its spelling alone.
test.each([
  '<p><object data="https://docs.example/a.pdf" type="application/pdf"><p>No viewer</p></object></p>',
  '<p><embed src="https://docs.example/b.pdf"> and <iframe src="/mod/page/view.php?id=3" allow="fullscreen"></iframe></p>',
  '<p><a href="webcal://cal.example/a.ics">cal</a> <a target="_blank" href="skype:ana" rel="opener">call</a></p>',
  '<p><a href="/list?a--&gt;b" class="x">a --&gt; b</a></p>',
  '<p>So <script type="math/tex">x^2</script> grows.</p>',
  '<!-- Week 3 --><p>One<!-- inner --> two</p><table><!-- rows --><tbody><tr><td>1</td></tr></tbody></table>',
  '<p>C<svg viewBox="0 0 9 9"><defs><path id="g" d="M0 0h9"></path></defs><use xlink:href="#g"></use><foreignObject><div>Cell</div></foreignObject></svg></p>',
  '<p><math><mmultiscripts><mi>C</mi><none></none><semantics><mn>14</mn><annotation>C-14</annotation></semantics></mmultiscripts></math> is old.</p>',
  '<p data-region="a" xml:lang="en" contextmenu="m" slot="b"><nolink class="x">moss</nolink> <my-box size="2">b</my-box></p>',
  '<img src="data:," srcset="data:, 2x" sizes="9px" usemap="#m" longdesc="a.html"><map name="m"><area href="/a" coords="1,2,3,4"></map>',
  'Loose <b>text</b><div>Block</div><iframe src="https://videos.example/1"></iframe>',
  '<iframe src="https://slides.example/1">Embedded <a href="https://slides.example">slides</a></iframe><iframe src="https://forms.example/1">Loading…</iframe>',
  '<details open=""><summary>Hint</summary>Count twice.</details><style>p > b { color: red }</style>',
  '<template><p>Row</p></template><dl><dt>a</dt><dd>b</dd></dl><link rel="prev" href="/1"><noscript>Off</noscript>',
  '<form action="/search"><input name="q" value="a --&gt; b" required=""><select name="s"><option value="]&gt;">1</option></select></form>',
  '<center><font color="red" size="2">Old</font></center><marquee behavior="slide">news</marquee>',
  '<pre class="javascript" title="JavaScript: basics"><code data-lang="javascript">let a = 1\n\n  if (a&lt;2) b()</code></pre>',
  '<p><i class="fa fa-star"></i><a id="top"></a> a &amp; b &lt; c&nbsp; "q" \'r\' 😀 &amp;lt;</p><p></p><div></div><p><br></p>',
  '<p><img alt="a --&gt; b" title="He said &quot;hi&quot;"><ruby>漢<rp>(</rp><rt>kan</rt><rp>)</rp></ruby><ana@school.example>Ana</ana@school.example></p>',
  '<ul><li>One<ul><li>Two</li></ul></li></ul><ol start="3" type="a" reversed=""><li value="7">x</li></ol><table border="0" width="100%"><caption>c</caption><colgroup><col width="9"></colgroup><thead><tr><th scope="col">a</th></tr></thead></table>',
  '<p style="color:red;;background : url( &quot;data:,&quot; )">a</p><picture><source srcset="data:, 2x"><img src="data:,"></picture><audio controls="" src="data:,"></audio>',
  '<p dir="rtl" lang="ar">a<o:p></o:p></p><st1:place w:st="on">Rome</st1:place><h2 contenteditable="false" draggable="true" tabindex="3" accesskey="x" spellcheck="false">b</h2>',
  '<blockquote cite="https://a.example/">a<br>b</blockquote><hr class="x"><p>Text <b></b><wbr>more<sub>2</sub> <kbd>a</kbd><del datetime="2020">c</del></p> tail',
  '<select><optgroup label="a --&gt; b"><option>1</option></optgroup></select><textarea>a</textarea><meter value="2" max="5"></meter><button type="submit" value="&lt;/style&gt;">b</button>',
  '<video poster="data:,"><source src="data:,"><track src="data:," kind="captions"><p>None</p></video><applet code="a"><param name="x" value="1"></applet><canvas>c</canvas><dialog open="">d</dialog>',
  '<pre>\n\nb</pre><textarea>\n\nc</textarea>',
  '<span lang="en" class="multilang"><p>Hello</p></span><span lang="es" class="multilang"><p>Hola</p></span>',
  'Loose <a href="/a"><div>Card</div></a> text<hr><nolink><ul><li>a</li></ul></nolink><hr><my-box><p>b</p></my-box>',
])('one letter changes nothing else: %s', async (rest) => {
  const { model } = await open(`<p>Start</p>${rest}`)
  await typeAtStart('x')
  expect(model.text).toBe(`<p>xStart</p>${rest}`)
  // Undo rebuilds the area from a snapshot, which is another way for markup to get lost. The check
  // after it is looser because it concerns only the markup after the first paragraph, not how far
  // two undos go back.
  await userEvent.keyboard('{Enter}y{Control>}zz{/Control}')
  await typeAtStart('{End}z')
  expect(model.text).toContain(rest)
})

test('an address in angle brackets is there to be edited, and stays', async () => {
  const { model, area } = await open('<p>Start</p><p>Write to <ben@school.example> now</p>')
  expect(area.textContent).toContain('Write to <ben@school.example> now')
  await typeAtStart('x')
  expect(model.text).toBe('<p>xStart</p><p>Write to &lt;ben@school.example&gt; now</p>')
})

test('one letter changes nothing else in a page with all that teachers embed', async () => {
  // Parsed and serialised once, so that later differences come from the editor. The name hides the
  // imported `page` inside this test; the helpers still use the import.
  const page = parseInertly(multiplying('https://videos.example')).innerHTML
  const { model, area } = await open(page)
  await typeAtStart('x')
  expect(model.text).toBe(page.replace('A paramecium', 'xA paramecium'))
  const formula = area.querySelector('span[data-qx-parked]')!.shadowRoot!
  expect(formula.querySelector('math')!.getBoundingClientRect().width).toBeGreaterThan(0)

  await button('HTML source').click()
  // The first switch carries `xA` into the source, where it is replaced by `yA`. The second switch
  // renders the source again, and the letter typed then gives `zyA`, so edits from both views add
  // up.
  await textbox.fill(model.text.replace('xA', 'yA'))
  await button('HTML source').click()
  await typeAtStart('z')
  expect(model.text).toBe(page.replace('A paramecium', 'zyA paramecium'))
})

test('what is pasted from another screen holds no token and no local URL', async () => {
  const { model, area } = await open('')
  const folder = 'https://school.example/webservice/pluginfile.php/1/'
  const url = `${folder}a.pdf`
  // Gives the area a caret, since pasted HTML is inserted at the selection.
  await textbox.click()
  // A real object URL, like those of local files, which mean nothing outside this page.
  const local = URL.createObjectURL(new Blob())
  paste(
    area,
    `<a href="${url}?token=abc">a</a><img src="${local}"><img src="${local}" target-src="data:,">
    <img src="data:," srcset="${url}?token=abc 2x"><b style="background: url('${url}?token=abc')">b</b>
    <i data-file="${url}?token=abc&amp;offline=1">i</i><u style="background: url(${local})">u</u>
    <img src="${folder}photo%20(1).png?token=abc"><a href="${folder}it's (2).pdf?token=abc">b</a>
    <s style="background: url(&quot;${folder}it's (3).png?token=abc&quot;)">s</s>
    <em title="See (${folder}it's(4).pdf?token=abc)">em</em>`,
  )
  expect(model.text).not.toMatch(/token|blob:/)
  // The first picture has only a local URL and is dropped. The second names its original address
  // in `target-src`, which takes the place of the local one, so one picture with `data:,` remains.
  expect(model.text).toContain(`<a href="${url}">a</a><img src="data:,">`)
  // Quotes and parentheses also delimit URLs in styles and prose, so cutting off the token must
  // not cut the name short. Spaces become `%20`, as in `it's%20(2).pdf`. The quote after the first
  // name shows that nothing is left behind it.
  for (const name of ['photo%20(1).png"', "it's%20(2).pdf", "it's%20(3).png", "it's(4).pdf"])
    expect(model.text).toContain(folder + name)
})

test('a click in the editor follows no link', async () => {
  // The style makes the link read-only, and Chromium follows such a link even inside editable
  // text.
  const link = '<p style="-webkit-user-modify: read-only"><a href="#away">away</a></p>'
  const { area } = await open(`<p>Text</p>${link}`)
  const target = area.querySelector('a')!
  const click = new MouseEvent('click', { bubbles: true, cancelable: true })
  // `dispatchEvent` returns false only if a listener called `preventDefault`, which takes a
  // cancelable event. It has to bubble as well, since the editor listens on the area.
  expect(target.dispatchEvent(click)).toBe(false)
})

const hostile = `<p onclick="alert(1)">Hostile</p><img src="data:," onerror="alert(2)">
  <script>alert(3)</script><a href="javascript:alert(4)">link</a><iframe srcdoc="alert(5)"></iframe>
  <span data-qx-tag="script">void 6</span><x-y onclick="alert(7)">custom</x-y>
  <style>form { display: none }</style>
  <object data="javascript:alert(8)"><embed src="data:text/html,<script>alert(9)</script>"></object>
  <svg onload="alert(10)"><script>alert(11)</script><a href="&#9;javascript:alert(12)"><text>a</text>
  <animate attributeName="href" values="#;javascript:alert(13)"></animate></a></svg>
  <template data-qx-parked="0"><img src="x" onerror="alert(14)"></template>
  <noscript><img src="data:," onerror="alert(15)"></noscript>
  <link rel="stylesheet" href="data:text/css,">`

/** Harmless as it stands, but not when an attribute gets out of its quotes or shadows a property. */
const mutating = `<math><mtext><table><mglyph><style><!--</style><img title="--&gt;&lt;img src=1 onerror=confirm(1)&gt;">
  </mglyph></table></mtext></math><svg></p><style><a id="</style><img src=1 onerror=confirm(2)>"></svg>
  <svg><use href="#u"></use><use id="u" href="data:image/svg+xml,&lt;svg id='x' onload='confirm(3)'/&gt;#x"></use></svg>
  <svg><desc><input value="&lt;/style&gt;&lt;img src=1 onerror=confirm(4)&gt;"></desc></svg>
  <img name="querySelector"><form><input name="attributes"><input name="getAttribute"><object name="setAttribute"></object></form>
  <my-box style="display: none"><iframe src="javascript:alert(16)"></iframe></my-box>
  <template><img title="--&gt;&lt;img src=1 onerror=confirm(5)&gt;"></template>`

/**
 * The three letters are no picture data. Only the file's presence and type play a part here.
 */
const screenshot = new File(['png'], 'image.png', { type: 'image/png' })

// The last value says whether a message is due. It is when the picture would be lost without a
// word: there is no HTML, or the HTML points to a file on the disk. It is not when the HTML holds
// the content itself, as with cells, or has a web address for the picture.
test.each<[string, { html?: string; text?: string; files: File[] }, boolean]>([
  ['a screenshot', { files: [screenshot] }, true],
  [
    'a text whose picture is on the disk',
    { html: '<p>A <img src="file:///pond.png"></p>', text: 'A', files: [screenshot] },
    true,
  ],
  [
    'cells, of which their program also draws a picture',
    { html: '<b>1</b>', text: '1', files: [screenshot] },
    false,
  ],
  [
    'a picture of a web page',
    { html: '<img src="https://ponds.example/pond.png">', files: [screenshot] },
    false,
  ],
])('the user is told if a picture is left out: %s', async (_, { html, text, files }, isTold) => {
  const showToast = vi.spyOn(qx.$qxUtil, 'showToast')
  const { area } = await open('<p>moss</p>')
  await typeAtStart('x')
  const clipboardData = new DataTransfer()
  if (html) clipboardData.setData('text/html', html)
  if (text) clipboardData.setData('text/plain', text)
  for (const file of files) clipboardData.items.add(file)
  // A browser sends `paste` first and `beforeinput` after it, and the test keeps that order. The
  // second event is sent only for rows with HTML, and without the files.
  area.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }))
  if (html) paste(area, html)
  // Lets work that the handlers put off run first. Otherwise a count of 0 could merely mean that
  // the message had not come yet.
  await new Promise((resolve) => setTimeout(resolve))
  expect(showToast).toHaveBeenCalledTimes(isTold ? 1 : 0)
})

test.each(['opened', 'pasted', 'typed as source'])(
  'a hostile text is harmless when %s',
  async (way) => {
    // No content security policy applies here, so a handler that got through would run.
    const text = hostile + mutating
    // `alert` belongs to `hostile` and `confirm` to `mutating`, so a call tells which text it came
    // from. Mocked, they also open no dialog that would hold up the test.
    const alert = vi.spyOn(window, 'alert').mockReturnValue()
    const confirm = vi.spyOn(window, 'confirm').mockReturnValue(true)
    const { model, area, form } = await open(way === 'opened' ? text : '')
    if (way === 'pasted') {
      await textbox.click()
      paste(area, text)
    } else if (way === 'typed as source') {
      await button('HTML source').click()
      await textbox.fill(text)
      await button('HTML source').click()
    }
    // The text contains a style that hides forms, which must not reach the page around it.
    await expect.element(form).toBeVisible()
    expect(area.textContent).toContain('Hostile')
    // Stricter than finding that nothing ran: the words may not even stand in an attribute of the
    // edited area.
    expect(area.innerHTML).not.toMatch(/alert|confirm/)
    await typeAtStart('x')
    // The letter typed before makes the editor serialise the text, so this checks its own output.
    // `confirm` is left out because `mutating` is kept when opened or typed as source.
    expect(model.text).not.toMatch(/alert|<script/)
    // Pasted text is held to more: here the `confirm` parts and the link, object and style
    // elements have to go as well.
    if (way === 'pasted') expect(model.text).not.toMatch(/confirm|<(link|object|style)/)
    expect(alert).not.toHaveBeenCalled()
    expect(confirm).not.toHaveBeenCalled()
  },
)

test('what is parked loads nothing, and a click on it leads nowhere', async () => {
  // Drops the entries of earlier loading, so that the list read at the end covers this text.
  performance.clearResourceTimings()
  // Each address below ends in a letter of its own, so an unexpected request shows which element
  // made it.
  const address = `${location.origin}/no-such-`
  const rest = `<p><object data="${address}a.pdf"><img src="${address}b.png"></object><embed src="${address}c">
    <svg width="90" height="90"><style>rect { fill: url(${address}d.svg#a) } @import "${address}e.css";</style>
    <a href="${address}f"><rect width="90" height="90"></rect></a><image href="${address}g.png"></image></svg>
    <noscript><img src="${address}h.png"></noscript></p><link rel="stylesheet" href="${address}i.css">`
  const { model, area } = await open(`<p>Start</p>${rest}`)
  // Cancelling the navigation keeps the test page in place if a click does lead somewhere, so the
  // test can fail properly.
  const left = vi.fn((event: Event) => event.preventDefault())
  navigation.addEventListener('navigate', left)
  // Registered at once, because a failed expectation would skip any clean-up at the end of the
  // test.
  onTestFinished(() => navigation.removeEventListener('navigate', left))
  for (const parked of area.querySelectorAll('span[data-qx-parked]')) {
    await userEvent.click(parked, { force: true })
  }
  await typeAtStart('x')
  expect(model.text).toBe(`<p>xStart</p>${rest}`)
  expect(left).not.toHaveBeenCalled()
  const requests = performance.getEntriesByType('resource').map(({ name }) => name)
  expect(requests.filter((name) => name.startsWith(address))).toEqual([])
})

test('a formula is deleted as one, comes back with undo, and stays when its paragraph is split', async () => {
  const formula = '<math><none></none><mi>x</mi></math>'
  const { model, area } = await open(`<p>a${formula}b</p>`)
  // End puts the caret behind `b` and the arrow moves it between the formula and `b`. One
  // Backspace then has to remove the whole formula, leaving `ab`.
  await typeAtStart('{End}{ArrowLeft}{Backspace}')
  expect(model.text).toBe('<p>ab</p>')
  await userEvent.keyboard('{Control>}z{/Control}')
  expect(model.text).toBe(`<p>a${formula}b</p>`)
  // Undo renders the text again with new elements, so the preview has to be attached anew.
  expect(area.querySelector('span')!.shadowRoot!.querySelector('math')).not.toBeNull()
  // One step to the right puts the caret between `a` and the formula, so Enter moves the formula
  // and `b` into the new paragraph. Backspace then joins the two again.
  await typeAtStart('{ArrowRight}{Enter}')
  expect(model.text).toBe(`<p>a</p><p>${formula}b</p>`)
  await userEvent.keyboard('{Backspace}')
  expect(model.text).toBe(`<p>a${formula}b</p>`)
})

test('cutting and pasting keeps the markup, and can be undone', async () => {
  const formula = '<math><none></none><mi>x</mi></math>'
  const line = `A <strong>bold</strong> <span lang="es">charca</span><img src="data:,">${formula}.`
  const { model } = await open(`<p>${line}</p><p>End</p>`)
  // Shift+End selects to the end of the visual line, so `line` has to be short enough to fit the
  // form's width without wrapping.
  await typeAtStart('{Shift>}{End}{/Shift}')
  await userEvent.cut()
  expect(model.text).not.toContain('bold')
  await userEvent.keyboard('{Control>}{End}{/Control}')
  await userEvent.paste()
  // Browsers may turn a space at the edge of inserted HTML into `&nbsp;`, which is no loss of
  // markup.
  expect(model.text.replaceAll('&nbsp;', ' ')).toContain(`<p>End${line}</p>`)
  // The paste and the cut are one undo step each, so two undos lead back to the opened text.
  await userEvent.keyboard('{Control>}zz{/Control}')
  expect(model.text).toBe(`<p>${line}</p><p>End</p>`)
})

test.each([
  ['a paste', () => userEvent.paste()],
  ['bold', () => userEvent.keyboard('{Shift>}{Home}{/Shift}{Control>}b{/Control}')],
])('undo takes %s back without the typing before it', async (_, change) => {
  const { model } = await open('<p>moss</p>')
  await typeAtStart('{Shift>}{End}{/Shift}')
  // Fills the clipboard for the row that pastes. The next line puts the caret back at the start,
  // so `x` does not replace the selection.
  await userEvent.copy()
  await typeAtStart('x')
  await change()
  // Read before the undo. The comparison further down proves that the change took effect; without
  // it, a paste that did nothing could go unnoticed.
  const changed = model.text
  await userEvent.keyboard('{Control>}z{/Control}')
  expect(model.text).toBe('<p>xmoss</p>')
  expect(changed).not.toBe(model.text)
  await userEvent.keyboard('{Control>}z{/Control}')
  expect(model.text).toBe('<p>moss</p>')
})

test('formats by keyboard', async () => {
  const { model } = await open('')
  // Shift+Home selects the word, Tab leaves the text for the toolbar, and the arrow goes to the
  // second control. The command has to work on the selection from before the focus moved. The
  // numbers of arrow keys in this test depend on the order of the controls.
  await typeAtStart('one{Shift>}{Home}{/Shift}{Tab}{ArrowRight}{Enter}')
  expect(model.text).toBe('<p><em>one</em></p>')
  await expect.element(button('Italic')).toHaveAttribute('aria-pressed', 'true')
  await userEvent.keyboard('{Tab}{End}{ArrowLeft}{Enter}')
  expect(model.text).toBe('<p>one</p>')

  await userEvent.keyboard('{Tab}{ArrowRight}{ArrowRight}{ArrowRight}{Enter}ponds.example{Enter}')
  // Polled, since the address is entered in a dialog and the link need not be written by the time
  // the key press returns.
  await expect.poll(() => model.text).toBe('<p><a href="https://ponds.example">one</a></p>')
  await button('Remove link').click()
  await page.getByRole('combobox').selectOptions('Heading')
  expect(model.text).toBe('<h3>one</h3>')
  await userEvent.keyboard('{End}{Enter}two')
  await page.getByRole('combobox').selectOptions('Paragraph')
  await button('Bulleted list').click()
  await userEvent.keyboard('{Enter}threee{Backspace}')
  // Line breaks are removed because a browser may leave one as a filler in a block that was empty
  // for a moment.
  expect(model.text.replaceAll('<br>', '')).toBe('<h3>one</h3><ul><li>two</li><li>three</li></ul>')
})

test('the Enter that confirms a composition starts no paragraph', async () => {
  const { model, area } = await open('<p>細胞</p>')
  await typeAtStart('{End}')
  const enter = { key: 'Enter', bubbles: true, cancelable: true }
  // 229 is the key code that browsers report for a key that an input method is handling. The
  // editor stops such an event before Jodit's own listener sees it.
  area.dispatchEvent(new KeyboardEvent('keydown', { ...enter, keyCode: 229 }))
  expect(model.text).toBe('<p>細胞</p>')
  // The same event with the code of a plain Enter does start a paragraph, so it was the code that
  // made the difference above.
  area.dispatchEvent(new KeyboardEvent('keydown', { ...enter, keyCode: 13 }))
  expect(model.text).toBe('<p>細胞</p><p><br></p>')
})

test('follows the model, and an emptied text fails a required field', async () => {
  const { model, form, area } = await open('<p>First</p>')
  model.text = '<p>Second</p>'
  await expect.element(textbox).toHaveTextContent('Second')
  // The final Tab takes the focus out of the area, so that finding it there again after the submit
  // means something.
  await typeAtStart('{Control>}a{/Control}{Backspace}{Tab}')
  // An emptied area still holds an empty paragraph, but the model has to get an empty string, or
  // the required field would count as filled.
  expect(model.text).toBe('')
  form.dispatchEvent(new Event('submit'))
  expect(document.activeElement).toBe(area)
})

/** Holds up the first step of loading until the returned function is called. */
function loadSlowly() {
  // Must run before the editor is mounted. The mock answers one call; later calls reach the real
  // method. The value passed to the returned function becomes the setting, so it also decides
  // between the rich and the plain editor.
  const setting = Promise.withResolvers<boolean>()
  vi.spyOn(qx.$qxUtil, 'isRichTextEditorEnabled').mockReturnValueOnce(setting.promise)
  return setting.resolve
}

test.each([true, false])(
  'what is typed while it loads stays, with the caret (rich: %s)',
  async (isRich) => {
    const model = reactive({ text: '' })
    const props = { model, label: 'Message', name: 'message', autofocus: true }
    const finish = loadSlowly()
    const host = mountForTest(qx, () => h(QxRichTextEditor, props))
    // Goes into the plain field that is there during loading. The arrow leaves the caret before
    // the last `s`, so the `x` typed after loading gives `mosxs` only if the caret was carried
    // over.
    await userEvent.keyboard('a <b> c{Enter}  moss{ArrowLeft}')
    finish(isRich)
    await expect
      .element(host.querySelector<HTMLElement>('[aria-busy]'))
      .toHaveAttribute('aria-busy', 'false')
    await userEvent.keyboard('x')
    // What was typed is text, not source: `<b>` is escaped, the line break makes two paragraphs,
    // and the first of the two leading spaces becomes `&nbsp;` so that it does not collapse.
    const html = '<p>a &lt;b&gt; c</p><p>&nbsp; mosxs</p>'
    expect(model.text).toBe(isRich ? html : 'a <b> c\n  mosxs')
    expect(host.querySelectorAll('textarea')).toHaveLength(1)
  },
)

test('it takes no focus from a field that the user has gone on to', async () => {
  const finish = loadSlowly()
  const host = mountForTest(qx, () => [
    h('input', { 'aria-label': 'Subject' }),
    h(QxRichTextEditor, { model: reactive({ text: '' }), autofocus: true }),
  ])
  // The editor has `autofocus`, but the user has moved on before loading ends, so it may no longer
  // claim the focus.
  await page.getByLabelText('Subject').click()
  finish(true)
  await expect
    .element(host.querySelector<HTMLElement>('[aria-busy]'))
    .toHaveAttribute('aria-busy', 'false')
  await expect.element(page.getByLabelText('Subject')).toHaveFocus()
})

test('Enter in a one-line field does not send the form with a text that is not written yet', async () => {
  // Cancels the submit, which would otherwise load another page in place of the test.
  const send = vi.fn((event: Event) => event.preventDefault())
  const model = reactive({ text: '' })
  mountForTest(qx, () =>
    h('form', { onSubmit: send }, [
      h('input', { 'aria-label': 'Title' }),
      h(QxRichTextEditor, { model }),
      h('button', 'Save'),
    ]),
  )
  await page.getByLabelText('Title').click()
  // Browsers submit a form on Enter in a one-line field by way of its submit button, so the editor
  // has to prevent that while a click on Save still works.
  await userEvent.keyboard('Acorns{Enter}')
  expect(send).not.toHaveBeenCalled()
  await button('Save').click()
  expect(send).toHaveBeenCalledTimes(1)
})

test('with the rich editor switched off it is a plain textarea', async () => {
  vi.spyOn(qx.$qxUtil, 'isRichTextEditorEnabled').mockResolvedValue(false)
  const { model, form, area, onTextChange } = await open(hostile)
  expect(area).toBeInstanceOf(HTMLTextAreaElement)
  await typeAtStart('a{Enter}')
  // The textarea shows the source itself, so even this text comes back character for character.
  expect(model.text).toBe(`a\n${hostile}`)
  expect(new FormData(form).get('message')).toBe(model.text)
  // One call for the letter and one for the line break.
  expect(onTextChange).toHaveBeenCalledTimes(2)
})

test('a text that breaks the rich editor is edited as source', async () => {
  // Makes rendering fail after the rich editor has been chosen, unlike the test above, where the
  // setting rules it out beforehand.
  vi.spyOn(qx.$qxText, 'sanitise').mockImplementation(() => {
    throw new Error('Broken')
  })
  const { model, area } = await open('<p>Text</p>')
  await vi.waitFor(() => expect(textbox.element()).toBeInstanceOf(HTMLTextAreaElement))
  // The field that was there when loading ended is still in the page, so it was not exchanged
  // under the user's hands.
  expect(area.isConnected).toBe(true)
  await textbox.fill('<p>New</p>')
  expect(model.text).toBe('<p>New</p>')
})

// Surrounding spaces are dropped and a missing scheme is added, where the colon before a port such
// as `8080` does not count as one. An undefined result means that the input is no usable address.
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
