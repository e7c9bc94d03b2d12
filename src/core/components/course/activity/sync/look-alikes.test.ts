/*
 * Runs `isSameTitle` on pairs of typed and stored titles: tags kept, escaped or stripped must
 * match, while a pair with another word must not.
 */
import { expect, test } from 'vitest'
import { isSameTitle } from './look-alikes'

test.each([
  ['What is <b>?', 'What is &lt;b&gt;?', true],
  ['What is <b>?', 'What is <b>?', true],
  ['Sorting a vector<int>', 'Sorting a vector', true],
  ['if a<b & c', 'if a', true],
  ['a < b & <i>c</i>', 'a < b & <i>c</i>', true],
  ['a < b & <i>c</i>', 'a &lt; b &amp; c', true],
  ['What is <b>?', 'Where is &lt;b&gt;?', false],
])('the typed title "%s" is "%s" on the site: %s', (typed, onSite, expected) => {
  expect(isSameTitle(onSite, typed)).toBe(expected)
})
