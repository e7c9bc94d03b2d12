/*
 * Renders texts with `QxFormatText` in a real browser and checks the elements, computed styles and
 * sizes that come out. Before each test the application is booted with a replaced site lookup and
 * link handler, and the file pool marks each address that it resolves. `show` mounts a text in a
 * box of fixed width and font, waits for the first rendering and returns the reactive props,
 * through which a test changes the text afterwards. Because the addresses of files are filled in
 * after that rendering, whatever depends on them has to be waited for separately.
 */
import { createApp, defineComponent, h, nextTick, reactive, type App } from 'vue'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { provideServices } from '@/kernel/vue'
import type { Services } from '@/kernel/services'
import '@/theme/controls.css'
import { bootForTest } from '@/testing/boot'
import QxFormatText from './QxFormatText.vue'
import { TextParts } from './parts'
import { getYoutubeId } from './video'

/**
 * Allows downloads and, with `String`, returns each address as it was given.
 */
const site = { canDownloadFiles: () => true, getId: () => 'site', fixPluginfileURL: String }
let qx: Services
let app: App | undefined
let getSite = vi.fn(async (): Promise<unknown> => site)

beforeEach(async () => {
  // A new mock for each test drops the answers that an earlier one had set. It has to exist before
  // the boot, which takes the function itself and not the variable.
  getSite = vi.fn(async () => site)
  const handleLink = vi.fn(async () => true)
  qx = bootForTest({
    services: {
      $qxSitesManager: { getSite, getCurrentSite: () => undefined },
      $qxContentLinksHelper: { handleLink },
    },
  })
  // The suffix shows that an address went through the pool. As a fragment it is not sent to a
  // server, so the request stays the same.
  vi.spyOn(qx.$qxFilepool, 'getUrlByUrl').mockImplementation(async (_, url) => `${url}#fixed`)
  await qx.$qxLang.start()
})
afterEach(() => {
  app?.unmount()
  // Also removes what tests have put into the body beside the text.
  document.body.replaceChildren()
})

type Props = InstanceType<typeof QxFormatText>['$props']

/** Shows a text on a page of 400 pixels, and waits until it is there. */
async function show(text: string, given: Props = {}) {
  // Being reactive, the props can be changed by a test after mounting, and the component receives
  // the new values.
  const props = reactive<Record<string, unknown>>({ text, ...given })
  const host = document.body.appendChild(document.createElement('div'))
  // The sizes in the tests rest on these numbers: a line is 20 pixels high, so five lines make
  // 100, and percentages refer to 400 pixels.
  host.style.cssText = 'width: 400px; font: 16px/20px sans-serif'
  const rendered = vi.fn()
  app = createApp(
    defineComponent(() => () => h(QxFormatText, { ...(props as Props), onAfterRender: rendered })),
  )
  provideServices(app, qx)
  app.config.globalProperties.$t = (key) => qx.$qxLang.instant(key)
  app.mount(host)
  await vi.waitFor(() => expect(rendered).toHaveBeenCalled())
  const root = host.querySelector<HTMLElement>('qx-format-text')!
  // The component hands its content element to `onAfterRender`. `rendered` counts the renderings,
  // which lets a test wait for the next one.
  return { root, content: rendered.mock.lastCall![0] as HTMLElement, props, rendered }
}

// The link hides its scheme behind an escaped line break, which browsers drop when they read an
// address. The other lines try handlers, scripts, frames, elements of the application, a changed
// base address, a form and a button aimed at a popover.
test('nothing in a text can run or reach the application', async () => {
  const { content } = await show(`
    <p onclick="window.ran = 1" id="p">{{ 1 + 1 }}</p>
    <img src="data:," onerror="window.ran = 2"><b id="device"></b>
    <script>window.ran = 3</script>
    <a href="java&#10;script:window.ran=4">script</a>
    <qx-link href="x">element</qx-link><ion-modal is-open="true">modal</ion-modal>
    <iframe srcdoc="<script>top.ran = 5</script>"></iframe>
    <iframe src="/index.html"></iframe><iframe src="javascript:top.ran=6"></iframe>
    <object data="x"></object><base href="https://evil.org/"><meta http-equiv="refresh" content="0">
    <form action="https://evil.org/"><button>Send</button></form>
    <button popovertarget="menu">open</button>
    &lt;b&gt;shown&lt;/b&gt;`)
  // Sets off what needs a user: the click handler of the paragraph and the sending of the form.
  content.querySelector('p')!.click()
  content.querySelector('form')!.requestSubmit()
  // The data of this image is no picture, so loading it fails. Once it is complete, an `onerror`
  // handler would have had its turn.
  await vi.waitFor(() =>
    expect(content.querySelector('img')).toMatchObject({ src: 'data:,', complete: true }),
  )
  expect(window).not.toHaveProperty('ran')
  // Browsers offer an element with an id as a property of the window. The text's `<b id="device">`
  // must not pass for a global named device.
  expect(qx.$qxApp.isDevice()).toBe(false)
  expect(content.textContent).toContain('{{ 1 + 1 }}')
  expect(content.textContent).toContain('<b>shown</b>')
  // Of an element that is taken out, the text inside remains.
  expect(content.textContent).toContain('element')
  const taken = 'qx-link, ion-modal, script, iframe, object, base, meta, [srcdoc], [popovertarget]'
  expect(content.querySelector(taken)).toBeNull()
  expect(content.querySelector('a')!.hasAttribute('href')).toBe(false)
})

test('what people write stays: forms, classes, styles, frames and media', async () => {
  const { content } = await show(
    `<div class="box" style="color: red"><select name="q1:2_answer"><option>1</option></select>
    <input type="checkbox" name="c" checked><textarea name="t">a</textarea></div>
    <iframe src="https://elsewhere.org/" width="300"></iframe>`,
  )
  expect(content.querySelector<HTMLElement>('.box')!.style.color).toBe('red')
  // The box is still checked, so not only the fields but also their state survives.
  expect(content.querySelectorAll('select, input:checked, textarea')).toHaveLength(3)
  const frame = content.querySelector('iframe')!
  expect(frame).toMatchObject({ className: 'qx-media-adapt-width', src: 'https://elsewhere.org/' })
  // The page in the frame may run scripts, but not take the application's place in the window.
  expect(frame.sandbox.value).toContain('allow-scripts')
  expect(frame.sandbox.value).not.toContain('allow-top-navigation')
  expect(frame.allow).toContain('fullscreen')
  expect(frame.allow).toContain('encrypted-media')
})

// The escaped tag is decoded to characters and not parsed a second time, so it stays visible as
// text and creates no image.
test('a cleaned text is text, whatever its entities spell', async () => {
  const { content, props } = await show('<b>a</b> &lt;img src=x onerror=alert(1)&gt;\nb', {
    clean: true,
  })
  expect(content.innerHTML).toBe('a &lt;img src=x onerror=alert(1)&gt;<br>b')
  // On a single line the break turns into a space.
  props.singleline = true
  await vi.waitFor(() => expect(content.querySelector('br')).toBeNull())
  expect(content.textContent).toBe('a <img src=x onerror=alert(1)> b')
})

const translated = (language: string, text: string) =>
  `<span lang="${language}" class="multilang">${text}</span>`

// The three ways to read a text have to agree: with markup, cleaned, and through `plain`. A "<"
// that begins no real tag stays a character, only the span of the current language remains, and
// neither an emoji of two code points nor a word of 180 letters gets anything inserted.
test.each([
  ['St Mary&#039;s &amp; Sons', "St Mary's & Sons"],
  ['a < b, vector<int> and b <a', 'a < b, vector<int> and b <a'],
  [
    translated('en', 'Questions &amp; <i>answers</i>') + translated('es', 'Todo'),
    'Questions & answers',
  ],
  ['<math><mi>x</mi><mo>&lt;</mo><mi>y</mi></math> \\(x^2\\)', 'x<y \\(x^2\\)'],
  ['Well done 👍🏽', 'Well done 👍🏽'],
  ['Rinderkennzeichnungs'.repeat(9), 'Rinderkennzeichnungs'.repeat(9)],
])('%s reads as %s with markup and without', async (text, expected) => {
  const { content, props, rendered } = await show(text)
  expect(content.textContent).toBe(expected)
  props.clean = true
  // The content is the same before and after, so only the count of renderings tells that the
  // cleaned text is there.
  await vi.waitFor(() => expect(rendered).toHaveBeenCalledTimes(2))
  expect(content.textContent).toBe(expected)
  expect(qx.$qxText.plain(text)).toBe(expected)
})

test('nothing loads before its address is decided', async () => {
  // Makes room in the buffer of resource timings, which the modules have filled.
  performance.clearResourceTimings()
  // Holds back the answer to the site lookup until the test resolves it, while the text itself is
  // already on the page.
  const decided = Promise.withResolvers<unknown>()
  getSite.mockReturnValue(decided.promise)
  const address = `${location.origin}/pluginfile.php/no-such-`
  // Names files in the ways in which a browser would fetch them by itself: style rules, inline
  // styles, an escaped spelling of `url`, media, old attributes and SVG.
  const { content } = await show(`
    <style>p { background: url(${address}rule.png) } @import "${address}sheet.css";</style>
    <p style="background-image: url('${address}style.png'); color: red">Text</p>
    <p style="background: u\\72l(${address}escaped.png)">Text</p>
    <img src="${address}image.png" srcset="${address}set.png 2x">
    <video poster="${address}poster.png"><source src="${address}video.mp4" type="video/mp4"></video>
    <table background="${address}table.png"><tr><td>1</td></tr></table>
    <svg><image href="${address}svg.png" /><rect filter="url(${address}filter.svg#a)" /></svg>
    <input type="image" src="${address}input.png">`)
  const requests = () =>
    performance.getEntriesByType('resource').filter(({ name }) => name.includes('no-such-'))
  // Once this later request is recorded, an earlier one by the text would be, too.
  await new Promise(requestAnimationFrame)
  // Serves as a marker. If it is the only request in the list, the text has loaded nothing.
  new Image().src = `${address}later.png`
  await vi.waitFor(() => expect(requests()).not.toEqual([]))
  expect(requests().map(({ name }) => name)).toEqual([`${address}later.png`])

  // From here on the addresses may be filled in, and each of them has to come from the pool.
  decided.resolve(site)
  await vi.waitFor(() =>
    expect(content.querySelector('img')!.src).toBe(`${address}image.png#fixed`),
  )
  await vi.waitFor(() => {
    expect(content.querySelector('p')!.style.backgroundImage).toContain('style.png#fixed')
    expect(content.querySelector('video')!.poster).toContain('poster.png#fixed')
  })
  // Taking the address out of the inline style and putting it back has not cost the other
  // declaration.
  expect(content.querySelector('p')!.style.color).toBe('red')
  await vi.waitFor(() => expect(content.querySelector('video')!.currentSrc).toContain('video.mp4'))
})

test('files of a site that forbids downloads disappear', async () => {
  getSite.mockResolvedValue({ ...site, canDownloadFiles: () => false })
  const { content } = await show(
    '<img src="https://a.org/pluginfile.php/1"><img src="https://a.org/theme/image.php/1">',
  )
  // The file of the site goes, while the picture of its theme, which is no user file, stays.
  await vi.waitFor(() => expect(content.querySelectorAll('img')).toHaveLength(1))
})

// The first sheet closes one brace too many, to get out of a rule around it. The second registers
// a property, which would hold for the whole document. The third hides its braces in an address
// whose quotation mark is never closed where it seems to be.
test.each([
  'p { color: red } } p { color: red }',
  '@property --unset { syntax: "*"; inherits: false; initial-value: red } p { color: red }',
  'p { color: red } b { background: url("https://a.org/1)}} p { color: red } b { --b: url(") }',
])('style sheets of a text end with it: %s', async (css) => {
  // This paragraph is blue as long as `--unset` has no value. It turns red if the sheet's
  // paragraph rule or its registered property reaches beyond the text.
  const outside = '<style>p { color: var(--unset, blue) }</style><p id="outside">Outside</p>'
  document.body.insertAdjacentHTML('beforeend', outside)
  const { content } = await show(`<div><style>${css}</style></div><p>In</p>`)
  const inside = content.querySelector('p')!
  await vi.waitFor(() => expect(getComputedStyle(inside).color).toBe('rgb(255, 0, 0)'))
  expect(getComputedStyle(document.getElementById('outside')!).color).toBe('rgb(0, 0, 255)')
})

// A rule that matches a part of an address, or prints it with `attr()`, could find out the token
// in it. Two of the cases spell a name with CSS escapes, which the browser reads like the plain
// letters.
test.each([
  'img[src*="token=1"] { color: red }',
  'p:has(img[*|s\\72 c*="token=1"]) { color: red }',
  'img::before { content: attr(src); color: red }',
  'img::before { --a: at\\74r(/**/src); content: var(--a); color: red }',
])('a style sheet does not learn the addresses on the page: %s', async (css) => {
  const { content } = await show(`<style>${css}</style><p><img src="https://a.org/?token=1"></p>`)
  const image = content.querySelector('img')!
  // Without the address in place no selector could match, and the test would pass for nothing.
  await vi.waitFor(() => expect(image.src).toContain('token=1'))
  // The colour shows whether a selector on the address matched, the content whether `attr()`
  // delivered it.
  const seen = [getComputedStyle(image).color, getComputedStyle(image, '::before').content]
  expect(seen).not.toContain('rgb(255, 0, 0)')
  expect(seen.join()).not.toContain('token')
})

// Fonts and keyframes belong to the whole document, even when the other rules of a sheet are
// confined to a part of it.
test('a style sheet changes neither the fonts nor the animations of the application', async () => {
  // Uses an animation name of the application. If the keyframes of the text took that name over,
  // this paragraph would turn red.
  const outside = '<p id="outside" style="animation: qx-appear 9s">Outside</p>'
  document.body.insertAdjacentHTML('beforeend', outside)
  const { content } = await show(`<style>
    @media all { @font-face { font-family: Arial; src: local(Courier) } }
    @keyframes "qx-appear" { from, to { color: red } }
    @keyframes own { from, to { color: red } }
    p { animation: own 9s }</style><p>In</p>`)
  // The text's own animation is red from its first frame to its last, so the colour does not
  // depend on the moment of measuring.
  expect(getComputedStyle(content.querySelector('p')!).color).toBe('rgb(255, 0, 0)')
  expect(getComputedStyle(document.getElementById('outside')!).color).not.toBe('rgb(255, 0, 0)')
  expect([...document.fonts].map(({ family }) => family)).not.toContain('Arial')
})

/**
 * Declarations that would move or resize the whole text if they were kept.
 */
const layout = 'margin: 9px; height: 100vh; display: flex; position: fixed; font-size: 9px'

// Rules for the root or the body are meant for a whole page and have to reach the text's own box.
// Colours and custom properties take effect, the layout does not. The blue rules match nothing
// here and must not begin to match when selectors are rewritten.
test.each([
  `:root, :host { --ink: red; ${layout} } p { color: var(--ink) }`,
  `html, body, p { color: red } body { ${layout} }`,
  `@media all { body { color: red; ${layout} } } @media print { body { color: blue } }`,
  `body { ${layout} } html body p, h2 { color: red } body > p:empty { color: blue }`,
  `@layer theme { :root { --ink: red } } p { color: var(--ink) }`,
  `html > body > p { color: red } p > p { color: blue } body { --url: url("data:,<svg>"); ${layout} }`,
])('a text takes the colours of a page, but not its layout: %s', async (css) => {
  // A text without a style sheet, shown beside the other, gives the values that the layout
  // properties should have.
  const plain = await show('<p>Text</p>')
  const { content } = await show(`<style>${css}</style><p>Text</p>`)
  await expect
    .poll(() => getComputedStyle(content.querySelector('p')!).color)
    .toBe('rgb(255, 0, 0)')
  for (const name of ['margin', 'height', 'display', 'position', 'font-size']) {
    const [value, expected] = [content, plain.content].map((element) =>
      getComputedStyle(element).getPropertyValue(name),
    )
    // A soft expectation goes on after a failure, so one run reports each property that differs.
    expect.soft([name, value]).toEqual([name, expected])
  }
  // The sheet of one text has not coloured the other.
  expect(getComputedStyle(plain.content.querySelector('p')!).color).toBe('rgb(0, 0, 0)')
})

// A text that sets only its ink needs a ground that suits it: dark ink asks for a light one, and
// #eee for a dark one. The last case sets a picture as ground, which may be missing.
test.each([
  ['body { color: #222 }', 'light'],
  [':root { --ground: #eee } body { background: var(--ground) }', 'light'],
  ['html { background: #111 } body { color: #eee }', 'dark'],
  ['body { color: #eee }', 'dark'],
  ['body { color: #222; background: url(missing.png) }', 'light'],
])('the colours of a page are readable on any ground: %s is %s', async (css, expected) => {
  const { root, content } = await show(`<style>${css}</style><pre>a</pre>`)
  // Painting one pixel turns any notation of a colour into numbers. The red part alone decides,
  // which is enough for greys: #eee gives 238 and is light, #111 gives 17 and is dark.
  const shade = (color: string) => {
    const canvas = new OffscreenCanvas(1, 1).getContext('2d')!
    canvas.fillStyle = color
    canvas.fillRect(0, 0, 1, 1)
    return canvas.getImageData(0, 0, 1, 1).data[0] < 128 ? 'dark' : 'light'
  }
  // The outcome has to be the same in a light and in a dark application, which is imitated by its
  // ink and its two ground colours.
  for (const [ground, ink] of [
    ['white', 'black'],
    ['black', 'white'],
  ]) {
    root.style.cssText = `color: ${ink}; --qx-panel-color: ${ground}; --qx-inset-color: ${ground}`
    const { backgroundColor, color } = getComputedStyle(content)
    expect(shade(backgroundColor)).toBe(expected)
    expect(shade(color)).not.toBe(expected)
    const code = getComputedStyle(content.querySelector('pre')!)
    expect(code.color).toBe(color)
    // Code has a faint tint of about a tenth, so that it stands out on either ground without
    // hiding it.
    expect(code.backgroundColor).toMatch(/^rgba\(.+, 0\.1\d*\)$/)
  }
})

test.each(['<div style="color: white">', '<style>body { color: white }</style><div>'])(
  'a field or a button does not take the colour of the text around its ground: %s',
  async (start) => {
    const { root, content } = await show(`${start}<input><select></select><button>a</button></div>`)
    // The fields have the application's white ground. With the white ink of the surrounding text,
    // what is typed into them would be invisible.
    root.style.cssText = '--qx-panel-color: white; --qx-text-color: black'
    for (const part of content.querySelectorAll('input, select, button')) {
      const { backgroundColor, color } = getComputedStyle(part)
      expect([backgroundColor, color]).toEqual(['rgb(255, 255, 255)', 'rgb(0, 0, 0)'])
    }
  },
)

// The style sheet of a text wins over the application's own look for these elements.
test('code and quotations have the colours that a text gives them', async () => {
  const { content } = await show(`<style>pre, blockquote { background: black; color: white }</style>
    <pre>a</pre><blockquote>b</blockquote>`)
  for (const part of content.querySelectorAll('pre, blockquote')) {
    const { backgroundColor, color } = getComputedStyle(part)
    expect([backgroundColor, color]).toEqual(['rgb(0, 0, 0)', 'rgb(255, 255, 255)'])
  }
})

// `border="0"` takes away the lines that the application draws, but not those that the text asks
// for in its own sheet.
test('cells have the lines that a text gives them', async () => {
  const { content } = await show(`<style>td { border: 2px solid red; padding: 1px }</style>
    <table border="0"><tr><td>a</td></tr></table>`)
  const { borderTop, paddingLeft } = getComputedStyle(content.querySelector('td')!)
  expect([borderTop, paddingLeft]).toEqual(['2px solid rgb(255, 0, 0)', '1px'])
})

// The word "color" occurs only in the value of a custom property. It must not pass for a
// declaration of colour, which would give the text a ground; the expected value is full
// transparency.
test('a custom property with the name of a colour in it colours nothing', async () => {
  const { content } = await show('<style>:root { --fade: color 1s }</style><p>a</p>')
  expect(getComputedStyle(content).backgroundColor).toBe('rgba(0, 0, 0, 0)')
})

/**
 * A fixed box that reaches 3000 pixels past each edge would cover the window and could imitate the
 * application.
 */
const everywhere = 'position: fixed; inset: -3000px; z-index: 9; background: red'
test.each<[string, Props]>([
  [`<div style="${everywhere}">Fake</div>`, {}],
  [`<div style="${everywhere}">Fake</div>`, { inline: true }],
  [`<style>:scope { ${everywhere}; contain: none !important }</style>Fake`, {}],
])('a text covers nothing around it: %s %j', async (text, props) => {
  await show(text, props)
  // This point lies well below the one line of text, so only the page itself may be there.
  const below = document.elementFromPoint(200, 200)
  expect(below === document.body || below === document.documentElement).toBe(true)
})

/**
 * Gives `count` lines of 20 pixels each, since each number stands on a line of its own.
 */
const lines = (count: number) => Array.from({ length: count }, (_, line) => line).join('<br>')

test('a text higher than allowed is cut, and a tap shows the rest', async () => {
  // Five lines are exactly the 100 pixels allowed, which is not too high. The sixth makes it 120,
  // and the text is cut.
  const { root, props, rendered } = await show(lines(5), { maxHeight: 100 })
  expect(root.querySelector('.qx-show-more')).toBeNull()
  props.text = lines(6)
  await vi.waitFor(() => expect(rendered).toHaveBeenCalledTimes(2))
  expect(root.querySelector('.qx-show-more')!.textContent).toContain('Show more...')
  expect(root.offsetHeight).toBe(100)
  root.querySelector<HTMLElement>('.qx-show-more')!.click()
  await nextTick()
  expect(root.offsetHeight).toBe(120)
  // Once open, a tap on the text itself closes it again.
  root.querySelector<HTMLElement>('br')!.click()
  await nextTick()
  expect(root.offsetHeight).toBe(100)
  props.text = 'Short'
  await vi.waitFor(() => expect(rendered).toHaveBeenCalledTimes(3))
  // The mark of a cut text has to go when a shorter text takes its place.
  expect(root.className).not.toContain('qx-shortened')
})

test('details open in a cut text, and stay', async () => {
  const hint = `<details><summary>Hint</summary>${lines(9)}</details>`
  // Closed, this takes one line for the summary and six below it, 140 pixels, and is cut. Opened,
  // the hint adds nine lines, which makes 320.
  const { root } = await show(`${hint}${lines(6)}`, { maxHeight: 100 })
  root.querySelector('summary')!.click()
  await vi.waitFor(() => expect(root.offsetHeight).toBeGreaterThan(300))
  // Here the closed hint is a single line and not cut. Opening it gives 200 pixels, more than
  // allowed, but cutting the text then would hide what the reader has just asked for.
  const small = await show(hint, { maxHeight: 100 })
  small.root.querySelector('summary')!.click()
  // The observer that would cut the text has run by the second frame.
  for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame)
  await nextTick()
  expect(small.root.offsetHeight).toBe(200)
})

test('a table keeps its width and its missing lines, and a wide one scrolls', async () => {
  const table = (attributes: string) => `<table ${attributes}><tr><td>1</td></tr></table>`
  const { root, content } = await show(
    table('border="0" width="100%"') + table('width="900"') + table('align="right" width="90"'),
  )
  root.style.setProperty('--qx-line-color', 'red')
  // The first table asks for no lines and has none, while the last says nothing about them and
  // gets the default of one pixel. The wide one keeps its 900 pixels inside a box of 400, which
  // scrolls.
  const [plain, wide, right] = content.querySelectorAll('table')
  expect(plain.offsetWidth).toBe(400)
  expect(getComputedStyle(plain.querySelector('td')!).borderWidth).toBe('0px')
  expect(getComputedStyle(right.querySelector('td')!).borderWidth).toBe('1px')
  expect(right.getBoundingClientRect().right).toBe(root.getBoundingClientRect().right)
  expect(wide.offsetWidth).toBe(900)
  expect(wide.parentElement!.offsetWidth).toBe(400)
})

test.each([
  ['a block of fixed width', '<div style="width: 900px">Text</div>'],
  ['columns', '<div style="display: flex"><p style="flex: 0 0 900px">Text</p></div>'],
  ['a long formula', `<math>${'<mi>x</mi><mo>+</mo>'.repeat(60)}</math>`],
])('%s scrolls in a narrow window', async (_, text) => {
  const { root, content } = await show(text)
  // The browser limits this to the largest possible value. For content of 900 pixels in a box of
  // 400 that is 500.
  content.scrollLeft = 9999
  expect(content.scrollLeft).toBeGreaterThan(200)
  // The width has to be absorbed by scrolling and must not push the surrounding page apart.
  expect(root.offsetWidth).toBe(400)
})

test('a long word breaks beside other things, but not in a table', async () => {
  const { root, content } = await show('x'.repeat(90))
  // As an item in a flex row, the text could grow to the width of its longest word. It has to stay
  // at 400 and break the word.
  root.parentElement!.style.display = 'flex'
  expect(root.getBoundingClientRect().width).toBe(400)
  // Writes straight into the element, past the component, because only the style rules matter
  // here. The parser closes each cell at the next one.
  content.innerHTML = `<table><tr><td>${'<td>Photosynthesis'.repeat(9)}</table>`
  // Less than 40 pixels means less than two lines, so the word in the cell is in one piece.
  expect(content.querySelector('td + td')!.clientHeight).toBeLessThan(40)
})

test('the number of a list pasted from Word stays in sight', async () => {
  const { root, content } = await show('<p style="text-indent:-18.0pt">1. Oak</p>')
  const range = document.createRange()
  range.selectNodeContents(content.querySelector('p')!)
  expect(range.getBoundingClientRect().left).toBeGreaterThanOrEqual(root.offsetLeft)
})

test('old attributes align cells and images', async () => {
  const { content } = await show(`<table><tr><td align="right" valign="bottom"><th align="center">
    <th><tr align="center"><td></table><img align="right" width="9">`)
  const styles = [...content.querySelectorAll('td, th')].map((cell) => getComputedStyle(cell))
  // Browsers may report the effect of `align` with a prefix of their own.
  const aligned = styles.map(({ textAlign }) => textAlign.replace('-webkit-', ''))
  // The third cell has no alignment, and as a heading it would be centred by the browser; here it
  // starts at the left. The fourth takes its alignment from its row.
  expect(aligned).toEqual(['right', 'center', 'start', 'center'])
  expect(styles.map(({ verticalAlign }) => verticalAlign).slice(0, 2)).toEqual(['bottom', 'top'])
  expect(content.querySelector('img')!.getBoundingClientRect().right).toBeGreaterThan(380)
})

test('a text that grows while its images load is cut then', async () => {
  const { root, content } = await show('Text', { maxHeight: '100' })
  // Adds height without a new rendering, as a late image does. The text can be cut only if its
  // size is observed.
  content.append(Object.assign(document.createElement('div'), { style: 'height: 200px' }))
  await vi.waitFor(() => expect(root.offsetHeight).toBe(100))
})

// Twenty lines make 400 pixels, the full height, so none of these values may count as a limit.
test.each([undefined, 0, 'none', ''])('a maximum height of %s is none', async (maxHeight) => {
  const { root } = await show(lines(20), { maxHeight })
  expect(root.offsetHeight).toBe(400)
})

test('a cut text opens on a screen of its own', async () => {
  const expandText = vi.spyOn(qx.$qxText, 'expandText').mockImplementation(() => {})
  const around = vi.fn()
  // Listens outside the text, to show that taps which the text handles do not also set off
  // something around it.
  document.body.addEventListener('click', around)
  const text = `<button>Tap</button><i>me</i>${lines(10)}`
  const owner = { component: 'qxaModPage', componentId: 7 }
  const { root, props } = await show(text, { maxHeight: 60, ...owner })
  root.querySelector<HTMLElement>('button')!.click()
  expect(expandText).toHaveBeenLastCalledWith('Description', text, false, 'qxaModPage', 7)
  root.querySelector<HTMLElement>('i')!.click()
  // Without `fullviewOnClick`, a tap on a word does not open the screen.
  expect(expandText).toHaveBeenCalledTimes(1)
  // The option is given as a string here, as an attribute would give it. It has to count as true.
  Object.assign(props, { fullviewOnClick: 'true', expandTitle: 'Page', newlinesOnFullview: true })
  await nextTick()
  root.querySelector<HTMLElement>('i')!.click()
  expect(expandText).toHaveBeenLastCalledWith('Page', text, true, 'qxaModPage', 7)
  expect(around).not.toHaveBeenCalled()
  // The body outlives the test, and the listener would otherwise stay on it.
  document.body.removeEventListener('click', around)
})

const picture = (width: number, height: number, attributes: string) => {
  // Drawn as SVG in the address itself, a picture has an exact size and needs no server. Encoding
  // keeps its quotation marks from ending the attribute.
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}"/>`
  return `<img src="data:image/svg+xml,${encodeURIComponent(svg)}" ${attributes}>`
}
/** A photo of 1600 x 900 pixels. */
const photo = (attributes = '') => picture(1600, 900, attributes)

/** Shows a text, and returns its images once they have loaded. */
async function showImages(text: string, props?: Props) {
  const { content } = await show(text, props)
  const images = [...content.querySelectorAll('img')]
  // The natural width is zero until an image has loaded.
  await vi.waitFor(() => expect(images.every((image) => image.naturalWidth)).toBe(true))
  // Their `load` events, which add the viewer's buttons, come before that of a later image.
  await new Promise((onload) => Object.assign(new Image(), { onload, src: images[0].src }))
  return images
}

/**
 * Looks in the image's parent, so the button has to be placed right beside the image.
 */
const viewerButton = (image: HTMLElement) =>
  image.parentElement!.querySelector<HTMLElement>('.qx-image-viewer-icon')

// The photo has the ratio 16 to 9: 400 pixels of width give 225 of height, 45% give 180 by 101,
// and margins of 20 on both sides leave 360 by 203. The button belongs to photos that had to be
// made smaller than they ask for, so a width of 401 gets one and 400 does not.
test.each<[string, number, number, string?]>([
  ['', 400, 225, 'button'],
  ['width="400" height="225"', 400, 225],
  ['width="401"', 400, 225, 'button'],
  ['style="width: 45%"', 180, 101],
  ['style="width: 900px; height: 506px"', 400, 225, 'button'],
  ['style="width: 900px; margin: 0 20px"', 360, 203, 'button'],
  ['width="900" hspace="20"', 360, 203, 'button'],
  ['style="width: 100%; height: 506px"', 400, 225, 'button'],
  ['width="100%" height="506"', 400, 225, 'button'],
  ['style="height: 506px"', 400, 225, 'button'],
  ['height="90"', 160, 90],
  ['style="max-width: 900px"', 400, 225, 'button'],
  ['style="max-width: 160px"', 160, 90],
  ['style="max-height: 24px"', 43, 24],
  ['style="width: 90px; height: 90px; object-fit: cover"', 90, 90],
  ['class="photo"', 400, 225, 'button'],
])(
  'in a text of 400 pixels, a photo with %s is %i x %i, with its viewer’s %s if it is wider',
  async (attributes, width, height, button) => {
    const rules = '<style>.photo { width: 900px; height: 506px }</style>'
    const [image] = await showImages(rules + photo(attributes))
    const box = image.getBoundingClientRect()
    expect([box.width, box.height].map(Math.round)).toEqual([width, height])
    // A button that is missing and one that is hidden, whose width is zero, both count as none.
    expect(!!viewerButton(image)?.offsetWidth).toBe(!!button)
  },
)

// Old pages draw lines by stretching a tiny picture. Its natural ratio of one to one would turn a
// line into a square, so the ratio asked for counts: 800 by 4 becomes 400 by 2.
test.each([
  ['style="width: 100%; height: 2px"', 400, 2],
  ['width="100%" height="2"', 400, 2],
  ['width="800" height="4"', 400, 2],
  ['width="50" height="1"', 50, 1],
])(
  'a line drawn by a picture of one pixel with %s is %i x %i',
  async (attributes, width, height) => {
    const [image] = await showImages(picture(1, 1, attributes))
    const box = image.getBoundingClientRect()
    expect([box.width, box.height]).toEqual([width, height])
    expect(viewerButton(image)).toBeNull()
  },
)

test('photos stand where the text puts them, and their buttons on them', async () => {
  const [left, right, floating, cell] = await showImages(`
    <p>${photo('width="45%"')} ${photo('width="45%"')}</p>
    <p>${photo('style="float: right; width: 40%"')}<b>Beside</b></p>
    <table width="100%"><tr><td width="50%">Heron<td>${photo()}</table>`)
  const [first, second, third, fourth] = [left, right, floating, cell].map((image) =>
    image.getBoundingClientRect(),
  )
  // Two photos of 45% take 360 pixels together, which leaves room for the space between them, so
  // they stand on one line.
  expect([second.top, second.left > first.right]).toEqual([first.top, true])
  const words = floating.closest('p')!.querySelector('b')!.getBoundingClientRect()
  // The words begin more than a line above the lower edge of the photo, and so beside it, not
  // below.
  expect(words.top).toBeLessThan(third.bottom - 20)
  const button = viewerButton(cell)!.getBoundingClientRect()
  // The button sits eight pixels inside the lower right corner of the photo, also in a cell.
  expect([fourth.right - button.right, fourth.bottom - button.bottom]).toEqual([8, 8])
})

test('words beside an image neither squeeze it nor are broken', async () => {
  const words = '<b>Reeds, rushes</b> and yellow irises grow along the bank. '.repeat(4)
  const [icon, floating] = await showImages(`
    <table><tr><td>${picture(50, 50, '')}<td>${words}</table>
    <p>${picture(360, 50, 'align="right"')}${words}</p>`)
  const cell = icon.closest('td')!
  // The long sentence in the next cell competes for width, but the icon has to keep its 50 pixels.
  await expect.poll(() => [icon.offsetWidth, cell.offsetWidth > 50]).toEqual([50, true])
  const below = floating.closest('p')!.querySelector('b')!.getBoundingClientRect()
  // Beside a picture of 360 pixels only 40 are left, too few for the first word. It moves below
  // the picture instead of being broken.
  expect(below.top).toBeGreaterThanOrEqual(floating.getBoundingClientRect().bottom)
})

test('photos that fill the cells of a table make it no wider than the text', async () => {
  const cells = `<td>${photo('style="width: 100%"')}`.repeat(6)
  const [image] = await showImages(`<table><tr>${cells}</table>`)
  const box = image.closest('.qx-wide-block')!
  // Equal widths mean that there is nothing to scroll: the six photos share the 400 pixels,
  // although each is 1600 wide by nature.
  await expect.poll(() => box.scrollWidth).toBe(box.clientWidth)
})

test('an image map keeps its size, and leads where its own text says', async () => {
  const map = (href: string) => `${picture(900, 90, 'usemap="#map" style="max-width: 100%"')}
    <map name="map"><area shape="rect" coords="800,0,900,90" href="${href}"></map>`
  // This text has a map of the same name and comes first in the document, where the browser would
  // look it up. The second image must still use its own map.
  await showImages(map('/first'))
  const [image] = await showImages(map('/second'))
  const box = image.parentElement!
  // The areas are given in pixels of the image, so shrinking it would shift them. It keeps 900
  // pixels, and the box around it scrolls.
  expect([image.offsetWidth, box.offsetWidth, viewerButton(image)]).toEqual([900, 400, null])
  box.scrollLeft = 500
  // Scrolled by 500, the right end of the image is in view. The point lies at 850 by 45 in the
  // image, inside the area from 800 to 900.
  const { right, top } = image.getBoundingClientRect()
  const area = document.elementFromPoint(right - 50, top + 45) as HTMLElement
  area.click()
  expect(qx.$qxContentLinksHelper.handleLink).toHaveBeenCalledExactlyOnceWith('/second')
})

test('an image without its map fits into the text, and one with a map stays in the middle', async () => {
  const [lost, centred] = await showImages(`${picture(900, 90, 'usemap="#lost"')}
    ${picture(100, 90, 'usemap="#map" style="display: block; margin: auto"')}<map name="map"></map>`)
  // The map that the first image names does not exist, so nothing keeps it from being fitted. The
  // second is centred by its margins: 400 minus 100, halved, is 150.
  expect([lost.offsetWidth, centred.offsetLeft]).toEqual([400, 150])
})

test('a text may offer no viewer for its images', async () => {
  const [image] = await showImages(photo(), { notAdaptImg: true })
  expect(image.parentElement!.querySelector('span, a')).toBeNull()
})

test('players of the video service become its own player', async () => {
  // Such a player describes its source as JSON in an attribute, which is therefore set in single
  // quotes.
  const player = (id: string) =>
    `<video class="video-js" id="v" data-setup='${JSON.stringify({
      techOrder: ['youtube'],
      sources: [{ src: `https://www.youtube.com/watch?v=${id}` }],
    })}'></video>`
  // An identifier has eleven characters. The second has ten, is not recognised, and its player
  // stays a `video` element.
  const { content } = await show(player('abcdefghijk') + player('abcdefghij'))
  const frame = content.querySelector('iframe')!
  expect(frame.src).toContain('/embed/abcdefghijk')
  expect(frame.height).toBe('300')
  expect(content.querySelectorAll('video')).toHaveLength(1)
})

// A fragment or a further parameter may follow the identifier. An identifier of twelve characters,
// or one that is not the first parameter, is not recognised.
test.each([
  ['https://youtu.be/abcdefghijk?t=3', 'abcdefghijk'],
  ['https://www.youtube.com/embed/abcdefghijk#a', 'abcdefghijk'],
  ['https://www.youtube.com/watch?list=x&v=abcdefghijk', undefined],
  ['https://www.youtube.com/watch?v=abcdefghijkl', undefined],
  [undefined, undefined],
])('the video in %s is %s', (address, id) => {
  expect(getYoutubeId(address)).toBe(id)
})

test('links are offered to the screens of the application', async () => {
  const { content } = await show('<a href="/mod/forum/view.php?id=3">Forum</a>')
  content.querySelector('a')!.click()
  // The link arrives as it is written in the text, not as a full address.
  expect(qx.$qxContentLinksHelper.handleLink).toHaveBeenCalledWith('/mod/forum/view.php?id=3')
})

test('a screen puts components and taps of its own into a text, which no site can do', async () => {
  const parts = new TextParts()
  const Field = defineComponent({
    props: { value: String },
    setup: (props) => () => h('b', props.value),
  })
  const value = reactive({ value: 'one' })
  const tapped = vi.fn()
  const link = document.createElement('a')
  link.href = 'page2.html'
  // Has to come before the link is turned into markup below, since the text carries only that
  // markup and not this element.
  parts.onClick(link, tapped)
  const text = `<p title="${parts.component(Field, value)}">${parts.component(Field, value)}</p>${link.outerHTML}`
  const { content } = await show(`<span data-qx-part="0">forged</span>${text}`, { parts })
  // Of the two placeholders only the one in the text becomes a component, not the one in the
  // `title`. The forged mark that came with the text gets none either.
  expect(content.querySelectorAll('b')).toHaveLength(1)
  // The component holds the reactive object itself, so it updates without a new text.
  value.value = 'two'
  await nextTick()
  expect(content.querySelector('b')!.textContent).toBe('two')
  content.querySelector('a')!.click()
  expect(tapped).toHaveBeenCalledOnce()
  // A tap that the screen handles is not passed on as a link.
  expect(qx.$qxContentLinksHelper.handleLink).not.toHaveBeenCalled()
})

// In the first case the placeholders in the style sheet and in the attributes yield no component;
// the two ">" are what is left over where one breaks up a tag. In the second, the German sentence
// is dropped together with its components.
test.each([
  ['<style @>p{}</style><a href=@>link</a><svg @></svg><p>@</p>', '>link>[]'],
  ['<span lang="en">@ and @.</span><span lang="de">@ und @.</span>', '[] and [].'],
])('a component stands only where a placeholder is text: %s', async (template, expected) => {
  const parts = new TextParts()
  // The function runs once for each "@", so each placeholder has a component of its own.
  const text = template.replaceAll('@', () => parts.component(() => '[]'))
  const { content } = await show(text, { parts })
  // Leaves out the wrapped style sheet, whose rules also count as text content.
  expect(content.textContent.replace(/@scope[^]*}/, '')).toBe(expected)
})

test('a text that has not changed is left alone, and the newest one wins', async () => {
  const { content, props, rendered } = await show('<input name="answer">')
  content.querySelector('input')!.value = 'typed'
  // Changes a prop that does not affect the markup. Rendering again would replace the field and
  // lose what was typed.
  props.maxHeight = 500
  await nextTick()
  expect(content.querySelector('input')!.value).toBe('typed')
  const slow = Promise.withResolvers<string>()
  // Only the next rendering, that of "old", waits for this promise. The one after it runs as usual
  // and overtakes it.
  vi.spyOn(qx.$qxText, 'treatMultilangTags').mockReturnValueOnce(slow.promise)
  props.text = 'old'
  // Lets the rendering of "old" begin. Without this pause both changes would arrive as one.
  await nextTick()
  props.text = 'new'
  await vi.waitFor(() => expect(rendered).toHaveBeenCalledTimes(2))
  slow.resolve('old')
  // The superseded rendering has awaited this promise first, and so goes on before the test does.
  await slow.promise
  await nextTick()
  expect(content.textContent).toBe('new')
})

test('a text in several languages follows the language of the application', async () => {
  const text = '<span lang="en">Hello</span><span lang="es">Hola</span>'
  const { content } = await show(text)
  expect(content.textContent).toBe('Hello')
  await qx.$qxLang.changeCurrentLanguage('es')
  // The text prop is unchanged, so the rendering has to depend on the language as well.
  await vi.waitFor(() => expect(content.textContent).toBe('Hola'))
})

test('fields and anchors keep ordinary names', async () => {
  // Some of these are also members of a form or of the document. Inside the text's own form they
  // have to stay, or its answers would be sent under other names.
  const names = ['title', 'action', 'id', 'name', 'submit', 'location', 'body']
  const fields = names.map((name) => `<input name="${name}" value="1">`).join('')
  const { content } = await show(`<form>${fields}</form><h2 id="links"></h2><a name="images"></a>`)
  expect([...new FormData(content.querySelector('form')!).keys()]).toEqual(names)
  expect(content.querySelectorAll('#links, [name=images]')).toHaveLength(2)
  // Headings and anchors do not become properties of the document, so their names can be kept.
  expect(document.links).toBeInstanceOf(HTMLCollection)
})

test('no name shadows a member of the document or of a surrounding form (DOM clobbering)', async () => {
  // The document offers images, forms and frames under their names, and an image with a name under
  // its id too. A form does the same with its fields and images.
  const { content } = await show(`
    <img name="cookie"><img name="x" id="createElement"><form name="body"></form>
    <iframe name="querySelector" src="https://a.org/"></iframe>
    <input name="elements"><select id="parentNode"></select><img id="addEventListener">`)
  const form = document.body.appendChild(document.createElement('form'))
  // Puts the text inside a form of the application, whose members its fields could then hide.
  form.append(content)
  const { cookie, createElement, querySelector } = document
  const members = [cookie, createElement, querySelector, form.elements, form.addEventListener]
  expect(members.filter((member) => member instanceof Element)).toEqual([])
  // Checked separately, because a named frame would yield its window here, which is no `Element`
  // and would slip through the filter above.
  expect(querySelector).toBe(Document.prototype.querySelector)
  expect(form.parentNode).toBeInstanceOf(HTMLBodyElement)
  expect(document.body).toBeInstanceOf(HTMLBodyElement)
})

// A custom property can hold the result of `attr()` and carry it into other declarations. The
// second case spells the name of the function with escapes and a capital.
test.each([
  '<img src="https://a.org/?token=1" style="--t: attr(src)">',
  '<img src="https://a.org/?token=1" style="--t: \\41t\\74 r(src)">',
  '<style>img { --t: attr(/**/src) }</style><img src="https://a.org/?token=1">',
])('CSS cannot read an address with attr(): %s', async (text) => {
  const image = (await show(text)).content.querySelector('img')!
  await vi.waitFor(() => expect(image.src).toContain('token=1'))
  expect(getComputedStyle(image).getPropertyValue('--t')).not.toContain('token')
})

// The name of the picker is partly escaped, and one selector stands in a list together with
// `select`, so a plain search for the word would miss a case.
test('a select of a text cannot style its picker, which would cover the window', async () => {
  const { content } = await show(`<select><option>1</option></select><style>
    select { color: red } select, ::p\\69 cker(select) { appearance: base-select }</style>`)
  // As soon as the harmless colour rule applies, the rest of the sheet has been applied too.
  const select = content.querySelector('select')!
  await vi.waitFor(() => expect(getComputedStyle(select).color).toBe('rgb(255, 0, 0)'))
  expect(getComputedStyle(select, '::picker(select)').appearance).not.toBe('base-select')
})

test('a label operates only controls of its own text', async () => {
  const box = (id: string) => `<input type="checkbox" id="${id}">`
  // Both boxes come before the text in the document. By itself a browser would connect the label
  // for "twice" with the first element of that id, the one out here.
  document.body.insertAdjacentHTML('afterbegin', box('outside') + box('twice'))
  const labels = ['outside', 'twice', 'own'].map((id) => `<label for="${id}">${id}</label>`)
  const { content } = await show(labels.join('') + box('twice') + box('own'))
  for (const label of content.querySelectorAll('label')) label.click()
  // Exactly the two boxes of the text are checked: "outside" does nothing, and "twice" finds the
  // box in its own text.
  expect([...document.querySelectorAll(':checked')]).toEqual([...content.querySelectorAll('input')])
})
