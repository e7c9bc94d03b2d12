/*
 * Feeds short pieces of HTML through the sanitiser in a real DOM and compares what is left with
 * the expected markup. The first groups hold what authors may keep and what replaces embedded
 * files, frames and drawings. The later ones hold what must disappear, also after the result has
 * been serialised and parsed again, and the limits on copied drawings. All of them use one
 * sanitiser, so nothing it holds for one element may leak into the next text.
 */
import { expect, test } from 'vitest'
import { resolveOnSite } from '@/core/util/urls'
import { createSanitiser, removeRiskyValues } from './sanitise'

const sanitise = createSanitiser('kelvra', (url) => resolveOnSite(url, 'https://school.example'))
/**
 * Expected strings have to be spelled as the browser serialises them, with closing tags written
 * out and `&gt;` inside attribute values.
 */
const shown = (html: string) => sanitise(html).innerHTML
/**
 * A copy loses its ids, so cases that use this expect the path a second time without `id="g"`.
 */
const glyph = '<defs><path id="g" d="M0 0h9"></path></defs>'

// Input and output are equal here. The `alt` with an arrow takes a detour: DOMPurify is given `2H2
// + O2 --_ 2H2O`, and a later hook puts the real value back.
test.each([
  // Carbon-14: the isotope's number stands at the fourth place.
  '<math><mmultiscripts><mi>C</mi><none></none><none></none><mprescripts></mprescripts><mn>6</mn><mn>14</mn></mmultiscripts></math>',
  '<svg><image width="9" height="9" xlink:href="data:image/png;base64,AAAA"></image></svg>',
  '<a href="webcal://cal.example/a.ics">Dates</a>',
  '<details><summary>Hint</summary>Count twice.</details>',
  '<map name="cell"><area shape="rect" coords="0,0,9,9" href="/a" alt="Wall"></map>',
  '<img src="a.png" alt="2H2 + O2 --&gt; 2H2O" title="a[i]&gt;0" data-tex="&lt;/style&gt;">',
  '<a href="/list?q=a[i]&gt;0">a</a>',
])('%s stays as it is', (html) => {
  expect(shown(html)).toBe(html)
})

// The numbers follow from the code: `x="3"` becomes `translate(3, 0)` after the use's own
// transform, and the label's centre is 10 + 40 / 2 = 30 by 0 + 20 / 2 = 10. In the last case `#c`
// is itself a use that was replaced earlier, so its id has to lead to the copy.
test.each([
  [
    `${glyph}<use xlink:href="#g" transform="scale(2)" x="3" style="fill: red"></use>`,
    `${glyph}<g transform="scale(2) translate(3, 0)" style="fill: red"><path d="M0 0h9"></path></g>`,
  ],
  [
    '<symbol id="s" viewBox="0 0 9 9"><path></path></symbol><use href="#s" width="5"></use>',
    '<symbol id="s" viewBox="0 0 9 9"><path></path></symbol><g><svg viewBox="0 0 9 9" width="5"><path></path></svg></g>',
  ],
  [
    '<foreignObject x="10" width="40" height="20"><div>Cell<br>wall</div></foreignObject>',
    '<text x="30" y="10" text-anchor="middle" dominant-baseline="central">Cell wall</text>',
  ],
  [
    '<switch><foreignObject>A</foreignObject><text>B</text></switch>',
    '<switch><text>B</text></switch>',
  ],
  [
    '<use href="#b"></use><g id="b"><use id="c" href="#a"></use></g><use href="#c"></use><path id="a"></path>',
    '<g><g><g><path></path></g></g></g><g id="b"><g id="c"><path></path></g></g><g><g><path></path></g></g><path id="a"></path>',
  ],
])('a drawing keeps what its exporter put in: %s', (drawing, expected) => {
  // Without the `<svg>` around it, the parser would make unknown HTML elements of these, and only
  // SVG elements can be the target of a use.
  expect(shown(`<svg>${drawing}</svg>`)).toBe(`<svg>${expected}</svg>`)
})

// A link is named by the title, then by a decoded file name, then by the address without its
// protocol. It follows the fallback content, and is left out if that already links to the same
// address.
test.each([
  ['<object data="/a/My%20notes.pdf"></object>', '<a href="/a/My%20notes.pdf">My notes.pdf</a>'],
  ['<embed src="https://tv.example/7">', '<a href="https://tv.example/7">tv.example/7</a>'],
  [
    '<object data="a.pdf" title="Plan"><p>Cannot be shown.</p></object>',
    '<p>Cannot be shown.</p><a href="a.pdf">Plan</a>',
  ],
  ['<object data="a.pdf"><a href="a.pdf">Plan</a></object>', '<a href="a.pdf">Plan</a>'],
  [
    '<iframe src="/mod/page/view.php?id=3"></iframe>',
    '<iframe src="https://school.example/mod/page/view.php?id=3"></iframe>',
  ],
  [
    '<iframe src="https://slides.example/7">Embedded <a href="/a">slides</a></iframe>',
    '<iframe src="https://slides.example/7"></iframe>',
  ],
  [
    '<i></i><style>\n<!--\nb { color: red }\n--></style>',
    '<i></i><style>\nb { color: red }\n--></style>',
  ],
  [
    '<i></i><style>b { background: url("data:image/svg+xml,<svg/>") }</style>',
    '<i></i><style>b { background: url("data:image/svg+xml,\\3c svg/>") }</style>',
  ],
])('%s is shown as %s', (html, expected) => {
  expect(shown(html)).toBe(expected)
})

test.each(['2H2 + O2 --> 2H2O', 'a[i]>0', '</style><b>', '"><img src=x onerror=alert(1)>'])(
  'a field keeps the answer %j',
  (answer) => {
    // Only the quote would end the attribute, so the other characters reach the parser as they
    // are.
    const written = answer.replaceAll('"', '&quot;')
    const types = ['text', 'hidden', 'radio', 'file']
    const fields = types.map((type) => `<input type="${type}" value="${written}">`)
    const content = sanitise(`${fields.join('')}<select><option value="${written}">1</select>`)
    const values = [...content.querySelectorAll<HTMLInputElement>('input, option')]
    // A file input reports an empty value whatever its attribute says, hence the gap in fourth
    // place.
    expect(values.map(({ value }) => value)).toEqual([answer, answer, answer, '', answer])
    expect(content.querySelector('b, img')).toBeNull()
  },
)

test.each([
  '<object data="javascript:alert(1)">x</object><embed src="java&#10;script:alert(1)">',
  '<object data="data:text/html,<script>alert(1)</script>"></object>',
  '<svg><use href="https://evil.example/a.svg#g"></use><use xlink:href="data:image/svg+xml,alert"></use></svg>',
  '<svg><use href="#b"></use><use id="b" href="//evil.example/a.svg#b"></use><use id="c" href="#c"></use><use href="#c"></use></svg>',
  '<svg><image href="https://evil.example/a.png" xlink:href="//evil.example/b.png"></image></svg>',
  '<svg><image href="data:text/html,alert(1)"></image><feImage href="//evil.example/a"></feImage></svg>',
  `<svg>${glyph}<use href="#g" onload="alert(1)" fill="url(//evil.example)"></use></svg>`,
  '<svg><foreignObject><img src="//evil.example/a" onerror="alert(1)"><iframe srcdoc="alert(1)"></iframe></foreignObject></svg>',
  '<svg><foreignObject>&lt;img src="//evil.example/a" onerror="alert(1)"&gt;</foreignObject></svg>',
  '<math><none href="javascript:alert(1)" onclick="alert(1)"></none></math><none onclick="alert(1)">x</none>',
  '<iframe src="//evil.example@/index.html"></iframe><iframe></iframe><iframe src=""></iframe>',
  `<iframe src="${location.origin}/index.html"></iframe><iframe src="javascript:alert(1)"></iframe>`,
  '<a href="javascript:alert(1)//-->">a</a><form action=" java\tscript:alert(1)//</style>"></form>',
])('nothing in it can run or load: %s', (html) => {
  const content = sanitise(html)
  for (const element of content.querySelectorAll('*')) {
    for (const { name, value } of element.attributes) {
      // A soft expectation lets the loop go on, so one run reports each attribute that was left.
      // Embedded images are the one kind of `data:` address allowed.
      expect.soft(`${name}=${value}`).not.toMatch(/^on|script:|data:(?!image)|evil/)
    }
  }
  // The loop above sees attributes only; an element that merely lost its attributes would pass it.
  expect(content.querySelector('img, iframe, use, object, embed, script')).toBeNull()
})

/**
 * The address holds no image, so loading fails without a network and the handler would run as soon
 * as this became an element.
 */
const attack = '<img src="data:," onerror="alert(1)">'

// Each case hides the image where one parsing context sees text or an attribute value and another
// could see markup. `<noscript>`, for instance, holds elements without scripting but plain text
// with it.
test.each([
  `<style><!--</style>${attack}--></style>`,
  `<style>b { content: "<!-- </sty\n<!--le>${attack}" }</style>`,
  `<style><\n<!--/style>${attack}</style>`,
  `<noscript><style></noscript>${attack}</style></noscript>`,
  `<noembed><style></noembed>${attack}</style></noembed>`,
  `<xmp><style></xmp>${attack}</style></xmp>`,
  `<template><style></template>${attack}</style></template>`,
  `<svg></p><style><a id="</style>${attack}">`,
  `<svg><style><!--</style>${attack}--></svg><svg><style>&lt;/style>${attack.replace('<', '&lt;')}</style></svg>`,
  `<math><mtext><table><mglyph><style><!--</style><img title="--&gt;${attack.replace('<', '&lt;')}">`,
  `<math><annotation-xml encoding="text/html"><style></annotation-xml></math>${attack}</style>`,
  `<svg><iframe src="https://a.example/"><a title="</iframe>${attack}"></a></iframe></svg>`,
  `<math><mtext><iframe src="https://a.example/"></mtext></math>${attack}</iframe></mtext></math>`,
  `<iframe src="https://a.example/"><!--</iframe>${attack}--></iframe>`,
  `<iframe src="javascript:alert(1)"><p>a</p></iframe><iframe srcdoc='${attack}'><p>a</p></iframe>`,
])('raw text does not come alive when it is parsed again: %s', (html) => {
  const content = sanitise(html)
  // This has to come before `innerHTML` is read, as values such as `-->` are harmless only while
  // they stay in nodes.
  removeRiskyValues(content)
  // With scripting, the parser takes the content of <noscript> for text.
  const inert = new DOMParser().parseFromString(content.innerHTML, 'text/html').body
  // Markup set here is parsed by the rules of the live page, but the template's content belongs to
  // an inert document, so no image loads.
  const live = document.createElement('template')
  live.innerHTML = content.innerHTML
  for (const parsed of [content, inert, live.content]) {
    expect(parsed.querySelector('[onerror], [srcdoc], iframe:not([src^=https])')).toBeNull()
  }
  for (const element of content.querySelectorAll('style, iframe')) {
    // SVG style sheets are left out: their text is escaped when serialised, unlike that of HTML
    // ones.
    if (element instanceof HTMLElement) expect(element.textContent).not.toMatch(/<[/\w!]/)
  }
})

test('copies of a drawing cannot multiply without end', () => {
  // Level `id + 1` refers only to level `id`, so with 20 uses in each of 9 levels, full expansion
  // would make 20^9 copies of the path.
  const level = (inner: string) => (_: unknown, id: number) =>
    `<g id="l${id + 1}">${inner.replaceAll('#', `#l${id}`)}</g>`
  const bomb = (levels: number, inner: string, path = '') =>
    sanitise(
      `<svg><g id="l0"><path d="${path}"></path></g>${Array.from({ length: levels }, level(inner)).join('')}</svg>`,
    )
  const use = '<use href="#"></use>'
  // Each copy takes at least one from the budget of 100,000 and adds a group around itself, hence
  // about twice the budget.
  expect(bomb(9, use.repeat(20)).querySelectorAll('*').length).toBeLessThan(200_000)
  // The path has 200,000 characters, so one copy costs about 2,000. At a hundred characters a
  // unit, the budget ends near 10 million characters.
  expect(bomb(9, use.repeat(20), 'M0 0'.repeat(50_000)).innerHTML.length).toBeLessThan(2e7)
  // A browser's layout exhausts its stack in a deep tree, and the page crashes.
  const tower = bomb(30, `${'<g>'.repeat(400)}${use}${'</g>'.repeat(400)}`)
  // The selector matches only inside 600 nested groups, more than the depth limit of 512 lets a
  // copy reach.
  expect(tower.querySelector('g '.repeat(600))).toBeNull()

  const cycle = '<svg><g id="a"><use href="#b"></use></g><g id="b"><use href="#a"></use></g></svg>'
  // The use in `b` points back to `a`, whose use is still pending, so it is removed. Then `b` is
  // empty and can be copied into `a`.
  expect(shown(cycle)).toBe('<svg><g id="a"><g><g></g></g></g><g id="b"></g></svg>')
})
