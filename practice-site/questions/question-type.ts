import { html, raw, type Markup } from '../html.ts'

/** What questions of all types have. Texts are HTML, and name an asset as `@@PLUGINFILE@@/leaf.jpg`. */
export interface QuestionBase {
  text: string
  /** 1 when absent. */
  mark?: number
  generalFeedback?: string
  /** Each gives one more try in an interactive attempt. */
  hints?: string[]
}

/** Values by field names without prefix. */
export type Response = Record<string, string>

/** How one question is to be drawn. */
export interface View {
  /** The name of a field, with its prefix: "q7:3_answer". */
  name(field: string): string
  /** The id of a field: its name with "_" for the first ":". */
  id(field: string): string
  response: Response
  readonly: boolean
  /** Whether answers are marked as right or wrong, with their feedback. */
  isMarked: boolean
  /** The tick or cross for a grade between 0 and 1; nothing unless `isMarked`. */
  icon(fraction: number): Markup | false
  /** "correct", "partiallycorrect" or "incorrect"; empty unless `isMarked`. */
  mark(fraction: number): string
}

export interface QuestionType<Q> {
  /** The names of its fields, without prefix. */
  fields(question: Q): string[]
  /** The content of the formulation: the `.qtext` and the controls. */
  render(question: Q, view: View): Markup
  /** The argument of the page script's `init_question` call. */
  initData?(question: Q, view: View): object
  isComplete(question: Q, response: Response): boolean
  /** Whether anything has been answered; `isComplete` when absent. */
  isGradable?(question: Q, response: Response): boolean
  /** Between 0 and 1. */
  grade(question: Q, response: Response): number
  /** A response that earns full marks. */
  rightResponse(question: Q): Response
  /** The right answer in words, for the review. */
  rightAnswer?(question: Q): string
  /** Feedback on this very response, for the outcome box. */
  feedback?(question: Q, response: Response): string | undefined
  /** What is said of an incomplete response. */
  validationError?: string
  /** The behaviour to use instead of the attempt's. */
  behaviour?(preferred: string): string
}

export function questionText(text: string | Markup): Markup {
  return html`
    <div class="qtext">${raw(String(text))}</div>
  `
}

/** The `behaviour` of types with several parts. */
export function countBack(preferred: string): string {
  return preferred === 'interactive' ? 'interactivecountback' : preferred
}

/** Whether a select or drop zone holds a choice. */
export function isChosen(value: string | undefined): boolean {
  return !!value && value !== '0'
}

/** The site's pages send "1" for a ticked box, the application "true". */
export function isTicked(value: string | undefined): boolean {
  return value === '1' || value === 'true'
}

/** The rules of a type whose parts each take one choice and count alike. */
export function partRules<Q>(rightResponse: (question: Q) => Response) {
  const fields = (question: Q) => Object.keys(rightResponse(question))
  return {
    fields,
    rightResponse,
    behaviour: countBack,
    validationError: 'Please answer all parts of the question.',
    isComplete: (question, response) => fields(question).every((name) => isChosen(response[name])),
    isGradable: (question, response) => fields(question).some((name) => isChosen(response[name])),
    grade(question, response) {
      const parts = Object.entries(rightResponse(question))
      return parts.filter(([name, right]) => response[name] === right).length / parts.length
    },
  } satisfies Omit<QuestionType<Q>, 'render'>
}

/** Replaces each `[[n]]` of a text; `place` counts the gaps from 1. */
export function fillGaps(
  text: string,
  fill: (n: number, place: number) => Markup | string,
): string {
  let place = 0
  return text.replace(/\[\[(\d+)\]\]/g, (_, n: string) => String(fill(Number(n), ++place)).trim())
}

/** The numbers in a text's `[[n]]` gaps, in order. */
export function gapsOf(text: string): number[] {
  return [...text.matchAll(/\[\[(\d+)\]\]/g)].map(([, n]) => Number(n))
}
