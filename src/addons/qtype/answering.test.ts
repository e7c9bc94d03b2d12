import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { page, userEvent, type Locator } from 'vitest/browser'
import type { Services } from '@/kernel/services'
import { getBasicAnswers, type Answers } from '@/core/components/question/answers'
import { bootForTest } from '@/testing/boot'
import { practiceSite } from '@/testing/practice-site'
import { QuestionForm } from '@/testing/questions'
import { forgetSites, signIn } from '@/testing/signed-in'
import {
  awkwardQuestions,
  bank,
  gradeManually,
  type BankQuestion,
} from '../../../practice-site/questions/index.ts'

let qx: Services

beforeEach(async () => {
  qx = bootForTest()
  await qx.$qxLang.changeCurrentLanguage('en')
  await signIn(qx)
})
afterEach(async () => {
  await qx.$qxConfig.set('qxCoreSettingsRichTextEditor', true)
  await forgetSites(qx)
})

const open = (question: BankQuestion, options = {}) =>
  new QuestionForm(qx, [question], options).show()

type Step = (question: Locator) => Promise<void>
const tick =
  (label: string): Step =>
  (at) =>
    at.getByLabelText(label, { exact: true }).click()
const type =
  (text: string): Step =>
  (at) =>
    at.getByRole('textbox').fill(text)
const select =
  (name: string, option: string): Step =>
  (at) =>
    at.getByRole('combobox', { name }).selectOptions(option)

async function perform(form: QuestionForm, steps: Step[]) {
  for (const step of steps) await step(form.slot())
}

function withPrefix(answers: Answers): Answers {
  return Object.fromEntries(Object.entries(answers).map(([name, value]) => [`q7:1_${name}`, value]))
}

/** The question, a right answer, the fields that it gives, and its state when stored offline. */
const cases: [keyof typeof bank, Step[], Answers, string][] = [
  ['powerhouse', [tick('The mitochondrion')], { answer: '0' }, 'complete'],
  [
    'plantParts',
    [tick('A cell wall'), tick('Chloroplasts')],
    { choice0: false, choice1: true, choice2: true, choice3: false },
    'complete',
  ],
  ['bacteria', [tick('False')], { answer: '1' }, 'complete'],
  ['divisions', [tick('64')], { answer: '2' }, 'complete'],
  ['pigment', [type('Chlorophyll')], { answer: 'Chlorophyll' }, 'complete'],
  ['osmosis', [type('osmosis')], { answer: 'osmosis' }, 'complete'],
  ['chromosomes', [type('46')], { answer: '46' }, 'unknown'],
  ['cellSize', [type('45,2')], { answer: '45,2' }, 'unknown'],
  ['magnification', [type('400')], { answer: '400' }, 'unknown'],
  [
    'organelles',
    [
      select('Nucleus', 'Holds the genes'),
      select('Ribosome', 'Makes proteins'),
      select('Cell membrane', 'Controls what goes in and out'),
    ],
    { sub0: '3', sub1: '4', sub2: '2' },
    'complete',
  ],
  [
    'specialCells',
    [select('Sample A', 'Red blood cell'), select('Sample B', 'Onion cell')],
    { sub0: '3', sub1: '2' },
    'complete',
  ],
  [
    'photosynthesis',
    [
      select('Blank 1', 'carbon dioxide'),
      select('Blank 2', 'glucose'),
      select('Blank 3', 'oxygen'),
    ],
    { p1: '1', p2: '2', p3: '4' },
    'complete',
  ],
  [
    'onionSlide',
    [
      type('iodine'),
      select('Answer 2', 'weakest'),
      tick('keep air bubbles out'),
      tick('cell walls'),
      tick('nuclei'),
    ],
    {
      sub1_answer: 'iodine',
      sub2_answer: '1',
      sub3_answer: '0',
      sub4_choice0: true,
      sub4_choice1: true,
      sub4_choice2: false,
    },
    'complete',
  ],
]

describe.each(cases)('%s', (name, steps, fields, offlineState) => {
  test('is answered, found again, graded and reviewed', async () => {
    const form = await open(bank[name])
    await perform(form, steps)
    expect(form.answers).toEqual(withPrefix({ ...fields, ':sequencecheck': '1' }))

    await form.send()
    expect(form.answers).toEqual(withPrefix({ ...fields, ':sequencecheck': '2' }))

    await form.finish()
    expect(form.usage.slots[0].state).toBe('gradedright')
    await expect.element(form.slot()).toHaveTextContent('Your answer is correct.')
    const review = form.slot().element()
    expect(review.querySelector('.qx-question-answer-correct')).not.toBeNull()
    expect(review.querySelector('.qx-question-answer-incorrect')).toBeNull()
    expect(review.querySelector('select:enabled, input:read-write, :enabled:checked')).toBeNull()
  })

  test('is stored offline, with its state, and found again', async () => {
    const form = await open(bank[name], { offline: true })
    await perform(form, steps)
    expect(await form.store()).toEqual([offlineState])

    await form.show()
    expect(getBasicAnswers(form.answers)).toEqual(withPrefix(fields))
    expect(await form.store()).toEqual([false])
  })
})

test.each<[keyof typeof bank, Step[], Step[]]>([
  ['powerhouse', [tick('The vacuole')], [tick('The nucleus')]],
  ['plantParts', [tick('Cytoplasm')], [tick('Cytoplasm'), tick('A cell wall')]],
  ['pigment', [type('green')], [type('')]],
  ['organelles', [select('Nucleus', 'Makes proteins')], [select('Nucleus', 'Absorbs light')]],
  ['photosynthesis', [select('Blank 1', 'oxygen')], [select('Blank 1', 'Choose...')]],
  [
    'onionSlide',
    [tick('spread the stain'), tick('ribosomes')],
    [tick('keep air bubbles out'), tick('ribosomes')],
  ],
])('%s: what was changed offline replaces what the site has', async (name, online, offline) => {
  const form = await open(bank[name], { offline: true })
  await perform(form, online)
  await form.send()
  const onSite = form.answers
  await perform(form, offline)
  const changed = form.answers
  await form.store()

  await form.show()
  expect(form.answers).toEqual(changed)
  expect(changed).not.toEqual(onSite)
})

test.each(['  2H2 + O2 --> 2H2O', 'a[i]>0 😀', '</style> &amp; "<b>"'])(
  'an embedded field keeps %j on the way to the site, back, and into the review',
  async (answer) => {
    const form = await open(bank.onionSlide, { offline: true })
    await perform(form, [type(answer)])
    await form.store()
    await form.show()
    await form.send()
    await form.send()
    expect(form.usage.slots[0].response.sub1_answer).toBe(answer)
    await form.finish()
    await expect.element(form.slot().getByRole('textbox')).toHaveValue(answer)
  },
)

test.each(['pigment', 'onionSlide'] as const)(
  '%s: a touch keyboard neither capitalises nor corrects the answer',
  async (name) => {
    const form = await open(bank[name])
    const field = form.slot().getByRole('textbox')
    await expect.element(field).toHaveAttribute('autocapitalize', 'off')
    await expect.element(field).toHaveAttribute('autocorrect', 'off')
  },
)

test.each([
  ['pigment', '  a<b --> ]]> &amp; "c" \'d\' 😀'],
  ['method', '\n\n  a<b --> ]]> &amp;\n</textarea> <script>1</script> 😀\n'],
] as const)('%s: %j reaches the site as it was typed', async (name, answer) => {
  const form = await open(bank[name], { offline: true })
  await perform(form, [type(answer)])
  await form.store()
  await form.show()
  await form.store()
  await form.show()
  await form.send()
  await form.send()
  expect(Object.values(form.usage.slots[0].response)).toContain(answer)
})

test.each(['٤٥٫٢', '４５．２'])('%s is a number for the site, also offline', async (typed) => {
  const form = await open(bank.cellSize, { offline: true })
  await perform(form, [type(typed)])
  expect(await form.store()).toEqual(['unknown'])
  await form.finish()
  expect(form.usage.slots[0].state).toBe('gradedright')
})

test.each([
  ['select', select('unit', 'µm')],
  ['radio', tick('µm')],
] as const)(
  'the unit of a number is chosen (%s), kept offline and sent',
  async (control, choose) => {
    const question = { ...bank.cellSize, units: { control, names: ['µm', 'mm'] } }
    const form = await open(question, { offline: true })
    await perform(form, [type('45'), choose])
    expect(await form.store()).toEqual(['unknown'])
    await form.show()
    await form.finish()
    expect(form.usage.slots[0]).toMatchObject({ state: 'gradedright', response: { unit: '0' } })
  },
)

test("a choice that is a link of the site's script is ticked by its text", async () => {
  const { choices } = bank.powerhouse
  const clear = { text: '<a href="#" role="button">Clear my choice</a>' }
  const form = await open({ ...bank.powerhouse, choices: [...choices, clear] })
  await page.getByText('Clear my choice').click()
  expect(form.answers['q7:1_answer']).toBe(String(choices.length))
})

test('a wrong choice is reviewed with its own feedback', async () => {
  const form = await open(bank.powerhouse)
  await perform(form, [tick('The ribosome')])
  await form.finish()
  await expect.element(page.getByText('Ribosomes make proteins.')).toBeVisible()
  await expect.element(page.getByRole('radio', { name: 'The ribosome Incorrect' })).toBeChecked()
  await expect.element(page.getByText('The correct answer is: The mitochondrion')).toBeVisible()
})

test("an embedded field's icon opens its feedback, also by keyboard", async () => {
  const form = await open(bank.onionSlide)
  await form.finish()
  const [button] = page.getByTitle('Feedback').elements() as HTMLElement[]
  expect(button.querySelector('img')?.outerHTML).toContain('img/icons/grade_incorrect.svg')
  button.focus()
  await userEvent.keyboard('{Enter}')
  expect([...qx.$qxOverlays.dialogs.values()]).toMatchObject([
    { props: { feedback: 'The correct answer is: iodine' } },
  ])
})

describe('essay', () => {
  const answerOf = (form: QuestionForm) => form.usage.slots[0].response.answer

  test.each([
    ['wilting', '<p>Write &lt;b&gt; and &amp;lt; like this</p>'],
    ['method', '\n\n1 < 2 &amp; <b>\nnext'],
  ] as const)('%s is not altered by being opened', async (name, answer) => {
    const form = new QuestionForm(qx, [bank[name]])
    form.usage.slots[0].response = { answer }
    await form.show()
    await expect.element(page.getByRole('textbox', { name: 'Answer' })).toBeVisible()
    await form.send()
    expect(answerOf(form)).toBe(answer)
  })

  test('is written in the editor, kept offline, and reviewed with a comment', async () => {
    const form = await open(bank.wilting, { offline: true })
    await perform(form, [type('It loses water.')])
    expect(await form.store()).toEqual(['complete'])
    await form.show()
    await form.finish()
    expect(form.usage.slots[0]).toMatchObject({
      state: 'needsgrading',
      response: { answer: expect.stringMatching(/^<p>It loses water\./), answerformat: '1' },
    })

    gradeManually(form.usage, 1, 3, 'Name the process.')
    await form.show()
    await expect.element(form.slot()).toHaveTextContent(/It loses water\..*Name the process\./)
    expect(page.getByRole('textbox').query()).toBeNull()
  })

  test.each([
    ['wilting', 'a\nb', '<p>a<br>b</p>'],
    ['wilting', '', undefined],
    ['method', 'a\nb', 'a\nb'],
  ] as const)('without the editor, %s sends %j as %j', async (name, typed, sent) => {
    await qx.$qxConfig.set('qxCoreSettingsRichTextEditor', false)
    const form = await open(bank[name])
    // Until the setting has been read, each line becomes a paragraph.
    await expect.poll(() => form.slot().element().querySelector('[aria-busy=true]')).toBeNull()
    await perform(form, [type(typed)])
    await form.send()
    expect(answerOf(form)).toBe(sent)
  })

  test('in Markdown, which the site offers beside HTML, stays so', async () => {
    const form = new QuestionForm(qx, [bank.wilting])
    form.usage.slots[0].response = { answer: '* a\n* b' }
    form.alter = (question) => {
      const select =
        '<select name="$1"><option value="1">HTML<option value="4" selected>Markdown</select>'
      const html = question.html.replace(
        /<input type="hidden" name="(\S+answerformat)"[^>]*>/,
        select,
      )
      return { ...question, html }
    }
    await form.show()
    await perform(form, [type('* a\n* b\n* c')])
    await form.send()
    expect(form.usage.slots[0].response).toMatchObject({
      answer: '* a\n* b\n* c',
      answerformat: '4',
    })
  })

  test('in plain text keeps its lines in the review', async () => {
    const form = await open(bank.method)
    await perform(form, [type('a\nb <i>\n\nc')])
    await form.finish()
    const answer = form.slot().element().querySelector<HTMLElement>('.qxa-qtype-essay-answer')!
    await expect.poll(() => answer.innerText.trim()).toBe('a\nb <i>\n\nc')
  })

  test('with inline files is shown but not edited', async () => {
    const form = new QuestionForm(qx, [bank.wilting])
    const answer = `<p>See <a href="${practiceSite.url}/draftfile.php/5/a.png">this</a></p>`
    form.usage.slots[0].response = { answer }
    await form.show()
    await expect.element(form.slot()).toHaveTextContent(/editing inline files yet.*See/)
    expect(getBasicAnswers(form.answers)).toEqual({})
  })

  test('with attachments warns, and its state is unknown offline', async () => {
    const form = await open(awkwardQuestions.drawing)
    await expect.element(form.slot()).toHaveTextContent("doesn't support attaching files")
    await perform(form, [type('A square cell')])
    expect(await form.store()).toEqual(['unknown'])
  })

  test('lists its attachments in the review', async () => {
    const form = new QuestionForm(qx, [awkwardQuestions.drawing])
    const link = `<a href="${practiceSite.url}/pluginfile.php/1/cell.png"> <b>Cell.png</b></a>`
    form.alter = (question) => {
      return { ...question, html: question.html.replace('class="attachments">', `$&${link}`) }
    }
    await form.finish()
    await expect.element(page.getByText('Cell.png', { exact: true })).toBeVisible()
  })
})
