/*
 * Runs the text helpers through tables of examples, where `holds` registers one test a row. A row
 * calls its function with the listed arguments and compares the answer by deep equality, so rows
 * share no state and may stand in any order. What a table can't show, such as a conversion there
 * and back, has a test of its own between or after the tables. The last test is the one that boots
 * the services, and it waits for the language to start before it asks for any text.
 */
import { describe, expect, test } from 'vitest'
import { bootForTest } from '@/testing/boot'
import * as addresses from './addresses'
import * as characters from './characters'
import { parseJSON, safeDecodeURIComponent } from '@/core/util/decoding'
import { shortenText, titleInSentence } from './display'
import * as markup from './markup'
import { reduceOptions, reduceToLanguage } from './multilang'
import { getTextPluginfileUrl, replacePluginfileUrls, restorePluginfileUrls } from './plugin-files'

/** One row an example: the function, what it is given, and what it answers. */
type Example = [(...given: never[]) => unknown, unknown[], unknown]

/**
 * Has to be called while tests are being collected, as in the body of a `describe`, because it
 * registers tests and runs nothing itself. Each row becomes an object: `test.each` would spread an
 * array over the parameters, and `$name` in the title is looked up as a property.
 */
function holds(examples: Example[]) {
  test.each(examples.map(([run, given, answer]) => ({ name: run.name, run, given, answer })))(
    '$name($given) is $answer',
    ({ run, given, answer }) => expect(run(...(given as never[]))).toEqual(answer),
  )
}

// Text that merely resembles a tag has to survive: `a<b && c>d` stays, while the `<b>` around `x`
// goes. The escaping functions differ on purpose in these rows: `escapeHTML` escapes the ampersand
// of `&amp;` again, whereas `s` leaves `&#233;` and `&#xE9;` alone but escapes `&eacute;` and the
// incomplete `&#x;`. `decodeHTML` takes `&amp;lt;` all the way to `<`. In the last row, script and
// comment count for nothing, `a<b>b</b>` is one word and `e` is the second.
describe('markup', () => {
  holds([
    [markup.cleanTags, ['<b>a</b> &lt;i&gt;\r\nb'], 'a <i><br>b'],
    [markup.cleanTags, ['<p>a\nb</p>', true], 'a b'],
    [markup.toPlainText, ['a < b, b > c & d <e'], 'a < b, b > c & d <e'],
    [markup.toPlainText, ['<p>a</p><p><b>b</b>c<br>d</p>\n<ul><li>e</li></ul>'], 'a bc d\ne'],
    [markup.toPlainText, ['<img alt="a > b">c'], 'c'],
    [markup.toPlainText, ['<iframe src="/a">See <a href="/b">b</a></iframe>c'], 'c'],
    [markup.toPlainText, ['if (a<b && c>d) <b>x</b> 0<p and p>1'], 'if (a<b && c>d) x 0<p and p>1'],
    [
      markup.toPlainText,
      ['<?php $a->b ?> </3 <i>x</i> <your-name>'],
      '<?php $a->b ?> </3 x <your-name>',
    ],
    [
      markup.toPlainText,
      ['<bgsound src="a.mid" loop=1>a<o:p /><o:p>b<?xml:x y = "z" /><p hidden>c'],
      'ab c',
    ],
    [markup.cleanTags, [undefined], ''],
    [markup.cleanTags, [7], 7],
    [markup.formatHtmlLines, ['a\nb'], '<p>a<br>b</p>'],
    [markup.formatHtmlLines, ['<b>a</b>\nb'], '<p><b>a</b>\nb</p>'],
    [markup.formatHtmlLines, ['<p>a\nb</p>'], '<p>a\nb</p>'],
    [markup.formatHtmlLines, ['<p>a</p>\nb', '<p>a</p>'], '<p>a</p><br>b'],
    [markup.formatHtmlLines, ['<ul class="x"><li>a</li></ul>'], '<ul class="x"><li>a</li></ul>'],
    [markup.formatHtmlLines, ['if a<b and c>d\nor 1 <2'], '<p>if a&lt;b and c>d<br>or 1 &lt;2</p>'],
    [markup.formatHtmlLines, ['i<n && s == "x"\nj>0'], '<p>i&lt;n && s == "x"<br>j>0</p>'],
    [markup.formatHtmlLines, ['a\nb', 'a\nb'], 'a\nb'],
    [markup.formatHtmlLines, ['<key>a</key>'], '<p>&lt;key>a&lt;/key></p>'],
    [markup.formatHtmlLines, ['/?a=1&copy=2 &eacute;'], '<p>/?a=1&amp;copy=2 &eacute;</p>'],
    [
      markup.formatHtmlLines,
      ['<p>Ask <ben@a.org></p><math><mi>x</mi></math><lang lang="en">a</lang> vector<int> <b'],
      '<p>Ask &lt;ben@a.org></p><math><mi>x</mi></math><lang lang="en">a</lang> vector&lt;int> &lt;b',
    ],
    [markup.hasHTMLTags, ['1 < 2 > 1'], false],
    [markup.hasHTMLTags, ['a <B\nc>'], true],
    [markup.buildMessage, [['a', '', undefined, 'b']], '<p>a</p><p>b</p>'],
    [
      markup.escapeHTML,
      [`<a href="b">'&amp;'`],
      '&lt;a href=&quot;b&quot;&gt;&#039;&amp;amp;&#039;',
    ],
    [markup.escapeHTML, [5], '5'],
    [markup.escapeHTML, [null], ''],
    [markup.escapeHTML, [NaN], ''],
    [markup.decodeHTML, ['&amp;lt;'], '<'],
    [markup.decodeHTML, ['a&nbsp;&#039;'], "a '"],
    [markup.decodeHTMLEntities, ['&eacute;<b>x</b>&#x41;'], 'éxA'],
    [markup.s, [0], '0'],
    [markup.s, [undefined], '0'],
    [markup.s, [''], ''],
    [markup.s, ['<&#233;&#xE9;&#x;&eacute;'], '&lt;&#233;&#xE9;&amp;#x;&amp;eacute;'],
    [markup.countWords, [''], 0],
    [markup.countWords, ['<p>one two</p>'], 2],
    [markup.countWords, ['a_b'], 2],
    [markup.countWords, ['<SCRIPT>\nx y\n</SCRIPT>a<b>b</b><!-- c d -->&nbsp;e'], 2],
  ])
})

describe('addresses', () => {
  holds([
    [addresses.addOrRemoveWWW, ['https://www.a.org/www.b'], 'https://a.org/www.b'],
    [addresses.addOrRemoveWWW, ['http://a.org'], 'http://www.a.org'],
    [addresses.addOrRemoveWWW, ['a.org'], 'a.org'],
    [addresses.removeProtocolAndWWW, ['https://www.a.org/b'], 'a.org/b'],
    [addresses.getUrlProtocol, ['HTTPS://a.org'], 'HTTPS'],
    [addresses.getUrlProtocol, ['a.org/?x=b://c'], undefined],
    [addresses.getUrlScheme, ['HTTPS://a.org'], undefined],
    [addresses.getUrlScheme, ['mailto:a@b.org'], 'mailto'],
    [addresses.getUsernameFromUrl, ['https://ana@a.org'], 'ana'],
    [addresses.getUsernameFromUrl, ['https://ana@b.org@a.org/?to=c@d.org'], 'ana@b.org'],
    [addresses.getUsernameFromUrl, ['https://a.org/?to=ana@b.org'], undefined],
    [addresses.getLastFileWithoutParams, ['https://a.org/b/c.png?d=e'], 'c.png'],
    [addresses.removeSpecialCharactersForFiles, ['a: b?/c#\\d'], 'a_ b_c_d'],
  ])

  // The anchors make the pattern cover the whole text. The second check is needed because an
  // unescaped `a.b` would match itself too, but also `axb`.
  test('an escaped text matches only itself', () => {
    const text = 'a.b*(c)[d]{2} $^|#-\\, e?+'
    expect(new RegExp(`^${addresses.escapeForRegex(text)}$`).test(text)).toBe(true)
    expect(new RegExp(`^${addresses.escapeForRegex('a.b')}$`).test('axb')).toBe(false)
  })
})

describe('one language of a text', () => {
  // The two spans have `lang` and `class` in opposite order, so neither order may be relied on.
  // The name after them is outside both and stays in any language.
  const text =
    '<span lang="en" class="multilang">Hi</span><span class="multilang" lang="es">Hola</span>, Ana'
  const marked = (language: string, content: string) =>
    `<span class="multilang" lang="${language}">${content}</span>`
  // Without the class, a span may be a translation or just a foreign phrase within a sentence, so
  // these are reduced only when they look like alternatives.
  const foreign = (language: string, content: string) =>
    `<span lang="${language}">${content}</span>`
  // Puts a span inside a translation: its closing tag must not be taken for the end of the outer
  // one, or the text after it would be treated wrongly.
  const red = (content: string) => `<span style="color: red">${content}</span>`
  const inParagraphs = `<p>${marked('en', 'Hi')}</p><p>${marked('de', 'Hallo')}</p>`
  // Spans that together form one text. Choosing French here would lose the words around `chien`,
  // the gap `[[1]]`, or the input named `a`. In the sixth entry EN-GB occurs twice, so the spans
  // read on as a sentence. The last has two kinds of English and no French.
  const kept = [
    `Translate ${foreign('fr', 'chien')} into English`,
    `<p>${foreign('EN-GB', 'a')}</p><p>${foreign('FR', 'b')}</p>`,
    `${foreign('de', 'Der [[1]].')} ${foreign('fr', 'Le [[2]].')}`,
    `${foreign('de', 'Der <input name="a">.')}${foreign('fr', 'Le <input name="b">.')}`,
    `${foreign('de', 'Der <i class="drop place1"></i>.')}${foreign('fr', 'Le chien.')}`,
    `${foreign('EN-GB', 'Say')}${foreign('FR', 'bonjour')}${foreign('EN-GB', 'twice')}`,
    `${foreign('EN-GB', 'They say ')}${foreign('FR', 'bonjour')}${foreign('ES', ', hola')}`,
    `${foreign('en-gb', 'colour')}${foreign('en-us', 'color')}`,
  ]
  // The expected answer is the input itself. The `Example` annotation keeps each row a tuple,
  // which would otherwise be inferred as a plain array.
  holds(kept.map((html): Example => [reduceToLanguage, [html, 'fr'], html]))
  // An exact language wins, then a related one: `pt-br` accepts `pt`, and `en` accepts `en-GB`.
  // Without either, the first is shown, as `Hi` is for `fr`. Groups with text between them are
  // decided separately, so asking for `es` gives `Hola` and then `Bye`. Whitespace between marked
  // spans remains, which explains the doubled newline before `<p>b</p>`. `reduceOptions` changes
  // only what is inside an option, even an unclosed one or one with `>` in its value.
  holds([
    [reduceToLanguage, [foreign('en', 'Hi') + foreign('de', 'Hallo'), 'de'], 'Hallo'],
    [
      reduceToLanguage,
      [marked('en', `a ${red('b')} c`) + marked('es', `d ${red('e')} f`), 'en'],
      `a ${red('b')} c`,
    ],
    [reduceToLanguage, [inParagraphs, 'de'], '<p></p><p>Hallo</p>'],
    [
      reduceToLanguage,
      [`${text}; ${marked('en', 'Bye')} ${marked('fr', 'Adieu')}`, 'es'],
      'Hola, Ana; Bye ',
    ],
    [reduceToLanguage, ["<LANG lang='en'>a</LANG><lang lang=pt_br>b</lang>", 'pt-br'], 'b'],
    [reduceToLanguage, [marked('en', 'a') + marked('pt', 'b'), 'pt-br'], 'b'],
    [reduceToLanguage, [marked('en_kids', 'a') + marked('de', 'b'), 'de-du'], 'b'],
    [reduceToLanguage, [marked('de', 'a') + marked('en-GB', 'b'), 'en'], 'b'],
    [reduceToLanguage, [text, 'es'], 'Hola, Ana'],
    [reduceToLanguage, [text, 'fr'], 'Hi, Ana'],
    [
      reduceToLanguage,
      [`${marked('en', '\n<p>a</p>\n')}\n${marked('es', '\n<p>b</p>\n')}`, 'es'],
      '\n\n<p>b</p>\n',
    ],
    [
      reduceToLanguage,
      [foreign('en', 'a\nb') + foreign('es', 'c'), 'es'],
      foreign('en', 'a\nb') + foreign('es', 'c'),
    ],
    [
      reduceOptions,
      [`${text}<select><option value="a>b">${text}<option>c</select>`, 'es'],
      `${text}<select><option value="a>b">Hola, Ana<option>c</select>`,
    ],
    [reduceToLanguage, ['<span>a</span>', 'es'], '<span>a</span>'],
  ])
})

// Shortening goes back to the end of a word if it can: the first 12 characters of `hello world
// again` end after `world`. A single long word is cut at the limit, and a text of exactly that
// length is left alone. German titles keep their capitals, since its nouns need them. Turkish
// needs its own lower case, because the general one turns `İ` into an `i` followed by a combining
// dot.
describe('display', () => {
  holds([
    [shortenText, ['hello world again', 12], 'hello world&hellip;'],
    [shortenText, ['incomprehensible', 5], 'incom&hellip;'],
    [shortenText, ['exact', 5], 'exact'],
    [titleInSentence, ['Personal notes', 'en'], 'personal notes'],
    [titleInSentence, ['Kursnotizen', 'de-du'], 'Kursnotizen'],
    [titleInSentence, ['İKİLİ NOTLAR', 'tr'], 'ikili notlar'],
  ])
})

test('typed text survives as HTML, and comes back with its lines', () => {
  // Includes a blank line and a literally typed `&lt;`, which must come back as those four
  // characters and not as `<`.
  const typed = 'a<b & "c"\n\n d &lt; <i>'
  expect(markup.typedToHtml(typed)).toBe('a&lt;b &amp; "c"<br><br> d &amp;lt; &lt;i&gt;')
  expect(markup.toPlainLines(markup.typedToHtml(typed))).toBe(typed)
  // The newline after `<br />` is mere whitespace in HTML, so the two together make one line
  // break.
  expect(markup.toPlainLines('<p>a<br />\nb</p><p>c</p>')).toBe('a\nb\nc')
})

// Full-width punctuation and `é` are within the basic plane and stay. The emoji takes two UTF-16
// units and goes, leaving the space before it.
test('only characters outside the basic plane are refused', () => {
  expect(characters.stripUnicode('（。）é 😀!')).toBe('（。）é !')
  // The emoji is in an object within an array within an object, so the search has to descend
  // through both.
  expect(characters.hasUnicodeData({ a: ['b', { c: '😀' }], d: null })).toBe(true)
  expect(characters.hasUnicodeData({ a: ['（'] })).toBe(false)
})

test('the addresses of embedded files go into a text and out again', () => {
  const files = [{ fileurl: 'https://a.org/pluginfile.php/5/image.png' }]
  // The slashes of this address are encoded, so the file name has to be cut off at the last `%2F`.
  expect(getTextPluginfileUrl([{ url: 'https://a.org/x?file=%2F5%2Fb.png' }])).toBe(
    'https://a.org/x?file=%2F5',
  )
  const text = '<img src="@@PLUGINFILE@@/image.png">'
  const shown = replacePluginfileUrls(text, files)
  expect(shown).toBe('<img src="https://a.org/pluginfile.php/5/image.png">')
  expect(restorePluginfileUrls(shown, files)).toBe(text)
  // Without files there is no address to derive, so the placeholder stays.
  expect(replacePluginfileUrls(text, [])).toBe(text)
})

// `decodeURIComponent` and `JSON.parse` throw on the second input of each pair. A caller of
// `parseJSON` must therefore expect a string where it hoped for an object.
test('what cannot be decoded comes back unchanged', () => {
  expect(safeDecodeURIComponent('%C3%A9')).toBe('é')
  expect(safeDecodeURIComponent('100%')).toBe('100%')
  expect(parseJSON('{"a":1}')).toEqual({ a: 1 })
  expect(parseJSON('{a')).toBe('{a')
})

test('sizes are told in the unit that suits them', async () => {
  const { $qxText: text, $qxLang: language } = bootForTest()
  await language.start()
  // 1536 / 1024 is 1.5, which a precision of 0 rounds to 2. The unit is chosen before rounding:
  // one byte less than a megabyte is 1023.999 KB, shown as 1024 KB. TB is the largest unit, so
  // 1024 ** 5 stays in it.
  const sizes: [number | undefined, number | undefined, string][] = [
    [undefined, undefined, 'n/a'],
    [-1, undefined, 'n/a'],
    [0, undefined, '0 bytes'],
    [1023, undefined, '1023 bytes'],
    [1024, undefined, '1 KB'],
    [1536, undefined, '1.5 KB'],
    [1536, 0, '2 KB'],
    [1024 ** 2 - 1, undefined, '1024 KB'],
    [1024 ** 5, undefined, '1024 TB'],
  ]
  for (const [bytes, precision, shown] of sizes) {
    expect(text.bytesToSize(bytes, precision)).toBe(shown)
  }
})
