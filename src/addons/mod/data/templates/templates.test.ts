/*
 * Pins down the text rules of the template helpers with plain strings, and which changes to an
 * entry a teacher who can approve is offered.
 */
import { describe, expect, test } from 'vitest'
import { getActions, replaceTags, toStyleElement, type Tag } from './templates'

describe('tags', () => {
  // The first replacement holds `$&` and another tag: neither may be expanded once inserted.
  const tags: Tag[] = [
    ['[[title]]', () => '$& ##edit##'],
    ['[[a.b]]', () => 'dot'],
    ['[[a.b#id]]', () => 'field_2'],
    ['##edit##', () => 'pen'],
    [`[[R & D's]]`, () => 'lab'],
    ['[[a &lt; b]]', () => 'less'],
  ]

  // Covers upper and lower case, a dot that matches only itself, adjoining tags, names with and
  // without HTML escapes, and a null template.
  test.each([
    ['[[Title]] [[title]]', '$& ##edit## $& ##edit##'],
    ['[[aXb]] [[a.b]] [[a.b#id]]', '[[aXb]] dot field_2'],
    ['##EDIT####edit## ##other## {{ 1 + 1 }}', 'penpen ##other## {{ 1 + 1 }}'],
    [
      `[[R &amp; D's]] [[R &amp; D&#039;s]] [[R & D's]] [[a &lt; b]] [[a < b]]`,
      'lab lab lab less less',
    ],
    [null, ''],
  ])('%s becomes %s', (template, expected) => {
    expect(replaceTags(template, tags)).toBe(expected)
  })
})

test.each([
  [{ approved: false }, ['edit', 'delete', 'approve']],
  [{ approved: true }, ['edit', 'delete', 'disapprove']],
  [{ approved: false, deleted: true }, ['delete']],
  [{ approved: false, canmanageentry: false }, ['approve']],
])('a teacher may change the entry %j by %j', (entry, expected) => {
  const database = { approval: true, comments: false }
  // The row is spread last, so it can override `canmanageentry`.
  const actions = getActions(database, { canapprove: true }, { canmanageentry: true, ...entry })
  const changes = ['edit', 'delete', 'approve', 'disapprove'] as const
  expect(changes.filter((name) => actions[name])).toEqual(expected)
})

test('a style sheet loses its comments, and keeps its addresses', () => {
  // The `//` inside `url(...)` must survive, while `// note` goes and its line break stays.
  const css = '/* a\nb */a{background:url(https://x/a),url(//x/b)} // note\nb{color:red}'
  expect(toStyleElement(css)).toBe(
    '<style>:scope{a{background:url(https://x/a),url(//x/b)} \nb{color:red}}</style>',
  )
})
