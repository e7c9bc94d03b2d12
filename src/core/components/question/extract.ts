import { ignore } from '@/kernel/log'
import { cleanTags, escapeHTML, replaceNewLines, toPlainText } from '@/core/text/markup'
import { getContentsOfElement } from '@/core/util/elements'
import { parseInertly, serialise } from '@/core/util/inert'
import { editHtml, findHiddenInput, toControl, toField } from './markup'
import type { Field, ShownQuestion } from './types'

/* The `extract…` functions move a piece of a question's HTML into a field of its record. */

export function extractQbehaviourButtons(
  question: ShownQuestion,
  selector = '.im-controls input[type=submit]',
) {
  for (const button of parseInertly(question.html).querySelectorAll<HTMLInputElement>(selector)) {
    addBehaviourButton(question, button)
  }
}

function addBehaviourButton(question: ShownQuestion, button: HTMLInputElement) {
  question.behaviourButtons ??= []
  question.behaviourButtons.push(toControl(button))
}

/** Reads the choices of certainty-based marking, and returns how many labels they have. */
export function extractQbehaviourCBM(question: ShownQuestion): number {
  const labels = parseInertly(question.html).querySelectorAll(
    '.im-controls .certaintychoices label[for*=certainty]',
  )
  question.behaviourCertaintyOptions = []
  for (const label of labels) {
    const radio = label.querySelector<HTMLInputElement>('input[type=radio]')
    if (!radio) continue
    // Escaped again, because a label such as "C=1 (<67%)" is shown as HTML.
    const text = replaceNewLines(escapeHTML(toPlainText(label.innerHTML).trim()), '<br>')
    question.behaviourCertaintyOptions.push({ ...toControl(radio), text })
    if (radio.checked) question.behaviourCertaintySelected = radio.value
  }
  const stored = question.localAnswers?.['-certainty']
  if (stored !== undefined) question.behaviourCertaintySelected = String(stored)
  return labels.length
}

const redoButton = 'input[type=submit][name*=redoslot]'
const tryAgainButton = 'input[type=submit][name*=tryagain]'
const redoPlaces = [
  ['html', `.outcome ${redoButton}, ${tryAgainButton}`],
  ['feedbackHtml', `${redoButton}, ${tryAgainButton}`],
  ['infoHtml', `${redoButton}, ${tryAgainButton}`],
] as const

/** Moves the first "redo" or "try again" button from the question's HTML to its `behaviourButtons`. */
export function extractQbehaviourRedoButton(question: ShownQuestion) {
  for (const [field, selector] of redoPlaces) {
    const root = parseInertly(question[field] ?? '')
    const button = root.querySelector<HTMLInputElement>(selector)
    if (!button) continue
    addBehaviourButton(question, button)
    button.remove()
    question[field] = serialise(root)
    return
  }
}

export function extractQbehaviourSeenInput(question: ShownQuestion): boolean {
  const root = parseInertly(question.html)
  const input = findHiddenInput(root, 'seen')
  if (!input) return false
  question.behaviourSeenInput = toField(input)
  input.remove()
  question.html = serialise(root)
  return true
}

export function removeControlsArea(question: ShownQuestion) {
  question.html = editHtml(question.html, (root) => root.querySelector('.im-controls')?.remove())
}

export function extractQuestionComment(question: ShownQuestion) {
  extractLastBox(question, '.comment', 'commentHtml')
}

export function extractQuestionFeedback(question: ShownQuestion) {
  extractLastBox(question, '.outcome', 'feedbackHtml')
}

export function extractQuestionInfoBox(question: ShownQuestion, selector: string) {
  extractLastBox(question, selector, 'infoHtml')
}

/** Moves a box to a field of the record. Skips the formulation: a teacher's text may use the same classes. */
function extractLastBox(
  question: ShownQuestion,
  selector: string,
  field: 'commentHtml' | 'feedbackHtml' | 'infoHtml',
) {
  const root = parseInertly(question.html)
  const box = [...root.querySelectorAll(selector)].findLast((box) => !box.closest('.formulation'))
  if (!box) return
  question[field] = box.innerHTML
  box.remove()
  question.html = serialise(root)
}

const scriptElement = /<script[^>]*>[^]*?<\/script>/g

/** Moves the scripts out of a question's HTML. They never run: only the data that they would use is read. */
export function extractQuestionScripts(question: ShownQuestion) {
  const scripts = question.html.match(scriptElement) ?? []
  question.html = question.html.replace(scriptElement, '')
  question.scriptsCode = scripts.join('')
  question.initObjects = []
  for (const script of scripts) {
    question.initObjects = readInitData(script, question.type) ?? question.initObjects
  }
}

/** Finds calls of a type's `init_question`: each on one line, up to the first "});" outside a string. */
const initCall = /K\.qtype_(\w+)\.init_question\(((?:"(?:\\.|[^"\\\n])*"|[^"\n])*?\})\);/g

/** The argument of a script's last `init_question` call. */
function readInitData(script: string, type: string): unknown {
  const argument = [...script.matchAll(initCall)].findLast((call) => call[1] === type)?.[2]
  try {
    return argument && JSON.parse(argument)
  } catch (error) {
    ignore("read a question's initialisation data")(error)
    return undefined
  }
}

export function getQuestionSequenceCheckFromHtml(html: string): Field | undefined {
  const input = parseInertly(html).querySelector<HTMLInputElement>('input[name*=sequencecheck]')
  return input ? toField(input) : undefined
}

export function getValidationErrorFromHtml(html: string): string | undefined {
  return getContentsOfElement(parseInertly(html), '.validationerror')
}

export function getQuestionAttachmentsFromHtml(html: string) {
  const root = parseInertly(html)
  root.querySelector('div[id*=filemanager]')?.remove()
  return [...root.querySelectorAll('a')]
    .filter((link) => link.href && link.innerHTML)
    .map((link) => ({ filename: cleanTags(link.innerHTML, true).trim(), fileurl: link.href }))
}
