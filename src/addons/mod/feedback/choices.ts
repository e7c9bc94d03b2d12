import {
  FEEDBACK_LINE_SEP,
  FEEDBACK_MULTICHOICE_ADJUST_SEP,
  FEEDBACK_MULTICHOICE_TYPE_SEP,
  type FeedbackItem,
} from './wire'

export function isMultipleChoice({ typ }: FeedbackItem): boolean {
  return typ === 'multichoice' || typ === 'multichoicerated'
}

/** The subtype is "r" for radio buttons, "c" for checkboxes and "d" for a drop-down list. */
export function parseChoices({ presentation }: FeedbackItem): { subtype: string; texts: string[] } {
  const [subtype, rest = ''] = presentation.split(FEEDBACK_MULTICHOICE_TYPE_SEP)
  const [choices] = rest.split(FEEDBACK_MULTICHOICE_ADJUST_SEP)
  return { subtype: subtype || 'r', texts: choices.split(FEEDBACK_LINE_SEP) }
}

export function takesSeveralChoices(item: FeedbackItem): boolean {
  return item.typ === 'multichoice' && parseChoices(item).subtype === 'c'
}

/** The positions, from 1, that an answer selects. */
export function selectedPositions(answer: string | number = ''): number[] {
  return String(answer).split(FEEDBACK_LINE_SEP).map(Number)
}
