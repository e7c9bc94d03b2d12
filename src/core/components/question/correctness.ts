/*
 * Replaces the correctness marks in a question's HTML with the app's own classes, icons and
 * feedback buttons. treatCorrectnessIcons edits the element in place and returns the click
 * handlers separately, so its caller has to pass them on with the element.
 */
import type { Services } from '@/kernel/services'
import { TextParts } from '@/core/ui/format-text/parts'
import { getContentsOfElement, replaceClassesInElement } from '@/core/util/elements'
import type { Correctness } from './models'
import type { QuestionProps } from './types'

const correctClass = 'qx-question-answer-correct'
const incorrectClass = 'qx-question-answer-incorrect'

/**
 * Only undefined yields no class; another falsy value counts as incorrect.
 */
export function correctnessClass(isCorrect: Correctness): string | undefined {
  if (isCorrect === undefined) return undefined
  return isCorrect ? correctClass : incorrectClass
}

export function correctnessIcon(isCorrect: boolean): string {
  return isCorrect ? 'img/icons/grade_correct.svg' : 'img/icons/grade_incorrect.svg'
}

export function replaceCorrectnessClasses(element: Element) {
  replaceClassesInElement(element, { correct: correctClass, incorrect: incorrectClass })
}

export function replaceFeedbackClasses(element: Element) {
  replaceClassesInElement(element, {
    outcome: 'qx-question-feedback-container qx-question-feedback-padding',
    specificfeedback: 'qx-question-feedback-container qx-question-feedback-inline',
  })
}

/**
 * Swaps the site's correctness icons for local ones. An icon with hidden feedback beside it becomes a
 * button that shows it; the buttons work when the result is given to `QxFormatText` as its `parts`.
 */
export function treatCorrectnessIcons(qx: Services, host: QuestionProps, element: Element) {
  const parts = new TextParts()
  for (const icon of element.querySelectorAll('.questioncorrectnessicon')) {
    const source = icon.getAttribute('src') ?? ''
    // "incorrect" contains "correct", so this admits both, and the inner test tells them apart. A
    // source with neither word keeps its image.
    if (source.includes('correct')) {
      icon.setAttribute('src', correctnessIcon(!source.includes('incorrect')))
    }
    // Read before wrapping, because afterwards the icon's parent is the new button, which holds no
    // feedback.
    const feedback = getContentsOfElement(icon.parentElement, '.feedbackspan.accesshide')
    if (!feedback) continue
    const button = wrapInButton(icon, qx.$qxLang.instant('qx.question.feedback'))
    parts.onClick(button, () => showFeedback(qx, host, feedback))
  }
  return parts
}

function wrapInButton(icon: Element, label: string): HTMLElement {
  const button = icon.ownerDocument.createElement('button')
  button.type = 'button'
  button.className = 'qx-question-feedback-button'
  button.title = label
  button.ariaHasPopup = 'dialog'
  // The button takes the icon's place first. Were the icon appended before, its parent would be
  // the button, and replaceWith would throw.
  icon.replaceWith(button)
  button.append(icon)
  return button
}

function showFeedback(qx: Services, { component, componentId }: QuestionProps, feedback: string) {
  const closeModal = qx.$qxOverlays.showDialog(() => import('./ui/FeedbackModal.vue'), {
    feedback,
    component,
    componentId,
    // The arrow reads closeModal when called, after showDialog has returned; naming it directly
    // here would throw, as the constant is not yet assigned.
    onClose: (): void => closeModal(),
  })
}
