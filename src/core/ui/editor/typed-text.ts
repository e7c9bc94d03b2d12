import { escapeHTML } from '@/core/text/markup'

/** A place in plain text: a line, and a position in it. Both count from 0. */
export interface Caret {
  line: number
  column: number
}

/** Plain text as HTML with a paragraph for each line, as if it had been typed in the rich editor. */
export function toParagraphs(typed: string): string {
  if (!typed) return ''
  // HTML collapses ordinary spaces in a row or at the ends, which would move the caret.
  const keepSpaces = (line: string) => line.replace(/^ | $| (?= )/g, '\u00a0')
  const toParagraph = (line: string) => `<p>${escapeHTML(keepSpaces(line)) || '<br>'}</p>`
  return typed.split('\n').map(toParagraph).join('')
}

export function caretIn({ value, selectionEnd }: HTMLTextAreaElement): Caret {
  const lines = value.slice(0, selectionEnd).split('\n')
  return { line: lines.length - 1, column: lines.at(-1)?.length ?? 0 }
}
