/*
 * Checks how pieces of a question's HTML are moved into fields of its record. Each test builds a
 * small record and hands it to one extractor, which changes it in place, then looks at both the
 * field that was filled and the HTML left behind.
 */
import { expect, test } from 'vitest'
import {
  extractQbehaviourRedoButton,
  extractQuestionComment,
  extractQuestionScripts,
} from './extract'
import type { ShownQuestion } from './types'

const questionOf = (html: string): ShownQuestion => ({ slot: 1, type: 'ddmarker', html })

test.each([
  ['', undefined],
  ['<p class="comment">first</p><p class="comment">last</p>', 'last'],
])("a comment is taken from outside the teacher's text only: %s", (after, comment) => {
  const formulation = '<div class="formulation"><p class="comment">code</p></div>'
  const question = questionOf(`<div>${formulation}${after}</div>`)
  extractQuestionComment(question)
  expect(question.commentHtml).toBe(comment)
  expect(question.html).toContain(formulation)
})

// The first button sits in `html` but not inside `.outcome`, so the search passes it by, finds no
// feedback, and ends at `infoHtml`, which is empty once its button has moved.
test('a redo button outside the outcome is taken from the information box only', () => {
  const button = (name: string) => `<input type="submit" name="${name}" value="Redo">`
  const question = { ...questionOf(button('redoslot1')), infoHtml: button('redoslot2') }
  extractQbehaviourRedoButton(question)
  expect(question).toMatchObject({ behaviourButtons: [{ name: 'redoslot2' }], infoHtml: '' })
})

const init = (data: string, type = 'ddmarker') => `K.qtype_${type}.init_question(${data});`

// `{a:2}` is not JSON and `go()` holds no call, so both leave the earlier `{ a: 1 }` in place;
// where nothing matches, the initial empty array remains.
test.each([
  ['the last call', [`${init('{"a":1}')}\n${init('{"a":{"b":2}}')}`], { a: { b: 2 } }],
  ['the last readable script', [init('{"a":1}'), init('{a:2}'), 'go()'], { a: 1 }],
  [
    'a call with its own end in a string',
    [init('{"a":"\\"});","b":"})"}')],
    { a: '"});', b: '})' },
  ],
  ['no call that spans lines', [init('{\n"a":1}')], []],
  ['no call of another type', [init('{"a":1}', 'ddwtos')], []],
])('the initialisation data come from %s', (_, scripts, data) => {
  const code = scripts.map((script) => `<script type="text/javascript">${script}</script>`).join('')
  const question = questionOf(`<div></div>${code}`)
  extractQuestionScripts(question)
  expect(question).toMatchObject({ html: '<div></div>', scriptsCode: code })
  expect(question.initObjects).toEqual(data)
})
