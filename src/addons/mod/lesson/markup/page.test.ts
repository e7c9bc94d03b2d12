/*
 * Checks how page HTML becomes buttons and question forms, and which values of an edited form are
 * sent.
 */
import { expect, test } from 'vitest'
import { getPageButtonsFromHtml, getQuestionFromPageData, prepareQuestionModel } from './page'

/**
 * Wraps the controls in the markup that the reader looks for. The hidden `id` of 7 lies outside
 * the container, so it shows up in each model.
 */
function questionOf(qtype: number, fields: string) {
  const page = { id: 1, qtype, type: 0, nextpageid: 0, title: '', contents: '' }
  const pagecontent = `<input type="hidden" name="id" value="7"><div class="fcontainer">${fields}</div>`
  return getQuestionFromPageData({ page, pagecontent })
}

test('buttons come from the button area, and without one only from forms with a submit input', () => {
  // This form submits with a `button`, not an `input`. Alone it gives nothing, and inside the
  // container it is found once, as the copy outside is not read.
  const form = '<form><input name="jumpto" value="5"><button type="submit"> Go </button></form>'
  expect(getPageButtonsFromHtml(form)).toEqual([])
  expect(
    getPageButtonsFromHtml(`${form}<div class="branchbuttoncontainer">${form}</div>`),
  ).toMatchObject([{ content: 'Go', data: { jumpto: '5' } }])
})

test('a box that is unticked again is not sent', () => {
  const question = questionOf(
    3,
    '<p><input type="checkbox" name="a" checked> <b>A</b></p><p><input type="checkbox" name="b"></p>',
  )
  expect(question.options?.[0].text).toBe('<b>A</b>')
  Object.assign(question.model, { a: false, b: true })
  expect(prepareQuestionModel(question, true)).toEqual({ id: '7', b: true })
})

test('an essay typed without the editor is sent as HTML', () => {
  const question = questionOf(10, '<textarea></textarea>')
  // The strict comparison also proves that no undefined `text` was added to the empty answer.
  expect(prepareQuestionModel(question, false)).toStrictEqual({ id: '7', answer: {} })
  question.model.answer = { text: 'a\nb' }
  expect(prepareQuestionModel(question, false).answer).toEqual({ text: '<p>a<br>b</p>' })
})
