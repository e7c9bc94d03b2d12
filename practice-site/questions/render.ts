/*
 * Turns a slot into the HTML and status data of one question. A view is derived from the slot and
 * the options first, and it decides for all the parts below whether fields are locked and whether
 * marks show. The question type draws its own controls, and the code here wraps them with the info
 * box, the behaviour's buttons, the outcome and the page script. File placeholders are replaced
 * last, in the finished markup, so that texts, feedback and script data are all covered.
 */
import { html, raw, type Markup } from '../html.ts'
import { questionText, type View } from './question-type.ts'
import {
  asksCertainty,
  awaitsTryAgain,
  correctnessOf,
  hasCheckButton,
  isActive,
  maxMarkOf,
  triesLeft,
  type Slot,
} from './slot.ts'
import { typeOf, type BankQuestion } from './types/index.ts'
import { prefixOf, slotOf, type Usage } from './usage.ts'

export interface RenderOptions {
  /**
   * Goes without a trailing slash, since `themeImage` adds one.
   */
  siteUrl: string
  /** The URL of a file that a question names. */
  fileUrl(name: string): string
  /** Read-only whatever its state, as in a review. */
  readonly?: boolean
  /** Offers to answer a finished question again. */
  canRedo?: boolean
  /** Shows a warning in place of a question that depends on the one before. */
  isBlocked?: boolean
}

/**
 * The graded states are missing on purpose: `statusOf` falls back to `gradeStatuses` for them.
 */
const statuses: Record<string, string> = {
  todo: 'Not yet answered',
  invalid: 'Incomplete answer',
  complete: 'Answer saved',
  needsgrading: 'Requires grading',
  finished: 'Complete',
  gaveup: 'Not answered',
}
const gradeStatuses = { right: 'Correct', partial: 'Partially correct', wrong: 'Incorrect' }
/**
 * Serves both as CSS classes and as the ends of icon names, as in "grade_partiallycorrect".
 */
const gradeClasses = { right: 'correct', partial: 'partiallycorrect', wrong: 'incorrect' }
/**
 * The order matters: the position plus 1 is the value sent, which `earnedShare` uses to pick a
 * share.
 */
const certainties = ['C=1 (Unsure: <67%)', 'C=2 (Mid: >67%)', 'C=3 (Quite sure: >80%)']
/**
 * A name ends at the first character other than a letter, digit, "_", "." or "-", so folders and
 * spaces are not supported. The global flag is needed by `matchAll` and to replace every
 * occurrence.
 */
const filePlace = /@@PLUGINFILE@@\/([\w.-]+)/g

/** A question as the functions of the quiz list it, but for its page. */
export function describeQuestion(usage: Usage, number: number, options: RenderOptions) {
  const slot = slotOf(usage, number)
  const view = viewOf(slot, prefixOf(usage, number), options)
  // Slots count from 1, but questions without marks take no number: if a description comes first,
  // slot 2 is shown as question 1.
  const asked = usage.slots.slice(0, number).filter(({ question }) => maxMarkOf(question))
  const shownNumber = maxMarkOf(slot.question) ? asked.length : undefined
  const markup = html`
    <div id="q${number}" class="que ${slot.question.type} ${slot.behaviour}">
      ${infoBox(slot, view, shownNumber, options)}
      <div class="content">${content(slot, view, number, options)}</div>
    </div>
    ${!options.isBlocked && script(slot, view)}
  `
  return {
    slot: number,
    type: slot.question.type,
    number: shownNumber,
    html: markup.text.replace(filePlace, (_, name: string) => options.fileUrl(name)),
    sequencecheck: slot.sequencecheck,
    state: slot.state,
    status: statusOf(slot),
  }
}

/** The assets that questions name, in the form that `addFiles` takes. */
export function filesOfQuestions(questions: BankQuestion[]): Record<string, { asset: string }> {
  // Searching the JSON finds names in any field, however deep. A file named twice ends up as one
  // key.
  const names = [...JSON.stringify(questions).matchAll(filePlace)].map(([, name]) => name)
  return Object.fromEntries(names.map((asset) => [asset, { asset }]))
}

function viewOf(slot: Slot, prefix: string, options: RenderOptions): View {
  // An active slot shows marks only while its last check stands; saving a changed answer resets
  // `isChecked` and hides them again. Manually graded answers are never marked this way.
  const isMarked = slot.behaviour !== 'manualgraded' && (!isActive(slot) || !!slot.isChecked)
  const icon = (grade: keyof typeof gradeClasses) => html`
    <img
      class="questioncorrectnessicon"
      src="${themeImage(options, `grade_${gradeClasses[grade]}`)}"
      alt="${gradeStatuses[grade]}"
    />
  `
  return {
    name: (field) => prefix + field,
    // A string pattern replaces only the first ":", so "q7:3_:flagged" becomes "q7_3_:flagged".
    id: (field) => (prefix + field).replace(':', '_'),
    response: slot.autosaved ?? slot.response,
    readonly: options.readonly || !isActive(slot) || awaitsTryAgain(slot),
    isMarked,
    mark: (fraction) => (isMarked ? gradeClasses[correctnessOf(fraction)] : ''),
    icon: (fraction) => isMarked && icon(correctnessOf(fraction)),
  }
}

function themeImage({ siteUrl }: RenderOptions, name: string): string {
  return `${siteUrl}/theme/image.php/kelvra/core/1/i/${name}`
}

function statusOf(slot: Slot): string {
  if (slot.behaviour === 'informationitem') return slot.state === 'todo' ? 'Not yet seen' : 'Seen'
  // Must precede the check button test, which interactive behaviours pass too. A failed try is
  // already counted, so with two hints the first wrong try leaves "Tries remaining: 2".
  if (slot.state === 'todo' && slot.behaviour.startsWith('interactive')) {
    return `Tries remaining: ${triesLeft(slot)}`
  }
  if (slot.state === 'todo' && hasCheckButton(slot)) return 'Not complete'
  // Takes "gradedpartial" or "mangrpartial" to "partial". Other states pass unchanged and are
  // found in `statuses`.
  const grade = slot.state.replace(/^(graded|mangr)/, '') as keyof typeof gradeStatuses
  return statuses[slot.state] ?? gradeStatuses[grade]
}

function infoBox(slot: Slot, view: View, number: number | undefined, options: RenderOptions) {
  const maxMark = maxMarkOf(slot.question)
  // A share of 0 is a mark, shown as "Mark 0.00", so only undefined counts as unmarked. A share of
  // 2/3 of 1 mark gives "Mark 0.67", and a wrong answer with high certainty can give a negative
  // number.
  const mark =
    slot.fraction === undefined ? 'Marked' : `Mark ${(slot.fraction * maxMark).toFixed(2)}`
  return html`
    <div class="info">
      <h3 class="no">${number ? `Question ${number}` : 'Information'}</h3>
      <div class="state">${statusOf(slot)}</div>
      ${
        maxMark > 0 &&
        html`
          <div class="grade">${mark} out of ${maxMark.toFixed(2)}</div>
        `
      }
      <div class="questionflag">
        <input type="hidden" name="${view.name(':flagged')}" value="0" />
        <input type="checkbox" name="${view.name(':flagged')}" value="1" />
        <img src="${themeImage(options, 'unflagged')}" alt="Not flagged" />
      </div>
    </div>
  `
}

function content(slot: Slot, view: View, number: number, options: RenderOptions): Markup {
  const name = view.name(':sequencecheck')
  const sequenceCheck = html`
    <input type="hidden" name="${name}" value="${slot.sequencecheck}" />
  `
  // Returns before the type's `render`, so the page holds nothing of the blocked question, yet
  // still sends its sequence check.
  if (options.isBlocked) {
    const warning = html`
      <div class="mod_quiz-blocked_question_warning">
        This question cannot be attempted until the previous question has been completed.
      </div>
    `
    return html`
      <div class="formulation">${sequenceCheck}${questionText(warning)}</div>
    `
  }
  // Tests `options.readonly` because `view.readonly` is also true for finished and locked slots,
  // the very ones that need these buttons. Redo requires an inactive slot and "Try again" an
  // active one, so at most one of them exists.
  const canRedo = options.canRedo && !options.readonly && !isActive(slot) && hasCheckButton(slot)
  const redo = canRedo && submitButton(`redoslot${number}`, 'Try another question like this one')
  const tryAgain =
    awaitsTryAgain(slot) && !options.readonly && submitButton(view.name('-tryagain'), 'Try again')
  return html`
    <div class="formulation">
      ${sequenceCheck}${typeOf(slot.question).render(slot.question, view)}${validationError(slot)}
      <div class="im-controls">${controls(slot, view)}</div>
    </div>
    ${view.isMarked && outcome(slot, redo || tryAgain)}
    ${
      slot.comment &&
      html`
        <div class="comment"><p>Comment: ${raw(slot.comment)}</p></div>
      `
    }
  `
}

function validationError({ question, response, state }: Slot): Markup | false {
  if (state !== 'invalid') return false
  const type = typeOf(question)
  // A slot can be invalid although the type finds the answer complete; then only the certainty is
  // missing.
  const message = type.isComplete(question, response)
    ? 'Please select a certainty.'
    : type.validationError
  return html`
    <div class="validationerror">${message}</div>
  `
}

function controls(slot: Slot, view: View): Markup {
  const asksSeen = slot.behaviour === 'informationitem' && slot.state === 'todo'
  return html`
    ${
      asksSeen &&
      html`
        <input type="hidden" name="${view.name('-seen')}" value="1" />
      `
    }
    ${asksCertainty(slot) && certaintyChoices(view)}
    ${hasCheckButton(slot) && !view.readonly && submitButton(view.name('-submit'), 'Check')}
  `
}

function certaintyChoices(view: View): Markup {
  const choices = certainties.map((text, index) => {
    const value = String(index + 1)
    const id = view.id(`-certainty${value}`)
    return html`
      <label for="${id}">
        <input
          type="radio"
          id="${id}"
          name="${view.name('-certainty')}"
          value="${value}"
          ${view.response['-certainty'] === value && 'checked'}
          ${view.readonly && 'disabled'}
        />
        ${text}
      </label>
    `
  })
  return html`
    <div class="certaintychoices">Certainty: ${choices}</div>
  `
}

function submitButton(name: string, value: string): Markup {
  return html`
    <input type="submit" name="${name}" value="${value}" />
  `
}

function outcome(slot: Slot, button: Markup | false | undefined): Markup | false {
  const { question, response } = slot
  if (!maxMarkOf(question)) return false
  const type = typeOf(question)
  // Uses the grade before penalties and certainty, so the verdict may be "correct" beside a
  // reduced mark.
  const verdict = gradeStatuses[correctnessOf(type.grade(question, response))].toLowerCase()
  // Held back while the slot is active, like the general feedback, because the answer may still be
  // improved.
  const rightAnswer = !isActive(slot) && type.rightAnswer?.(question)
  // The keys become class names, and their order is the order on the page. The hint follows the
  // failed tries: after the first, `failedTries` is 1 and `hints[0]` is shown.
  const boxes = {
    specificfeedback: type.feedback?.(question, response) ?? `Your answer is ${verdict}.`,
    hint: awaitsTryAgain(slot) && question.hints?.[slot.failedTries - 1],
    generalfeedback: !isActive(slot) && question.generalFeedback,
    rightanswer: rightAnswer && `The correct answer is: ${rightAnswer}`,
  }
  const feedback = Object.entries(boxes).map(
    ([name, text]) =>
      text &&
      html`
        <div class="${name}">${raw(text)}</div>
      `,
  )
  return html`
    <div class="outcome">
      <div class="feedback">${feedback}</div>
      ${button}
    </div>
  `
}

function script({ question }: Slot, view: View): Markup {
  const data = typeOf(question).initData?.(question, view)
  // A "</script>" inside a text would end the element early. JavaScript reads the escape back as
  // "<". Without `initData` there is nothing to stringify, and the type's call is left out.
  const json = JSON.stringify(data)?.replaceAll('<', '\\u003c')
  const call = json ? `K.qtype_${question.type}.init_question(${json});` : ''
  return raw(`<script type="text/javascript">\nK.core_question_flags.init();\n${call}\n</script>`)
}
