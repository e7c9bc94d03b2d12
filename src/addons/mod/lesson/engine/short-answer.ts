const markStart = '<span class="incorrect matches">'
const markEnd = '</span>'

/** Splits a text so that the marks of "++" stand at the odd positions. */
export const marks = new RegExp(`(${markStart}|${markEnd})`)

const escapeRegExp = (text: string) => text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')
const whole = (source: string, flags: string) => new RegExp(`^(?:${source})$`, flags)

/** Compares an answer with the expected one. Only the first "*" is a wildcard, and case never counts. */
export function matchPlainText(expected: string, text: string): string | undefined {
  const source = escapeRegExp(expected).replace('\\*', '.*')
  return whole(source, 'is').test(text) ? text : undefined
}

/**
 * Gives the text back when it matches a teacher's regular expression, and throws when that cannot be
 * read. In a wrong answer "--" negates the expression, and "++" marks wherever it is found.
 */
export function matchExpression(
  expected: string,
  text: string,
  isCorrect: boolean,
): string | undefined {
  const prefix = (!isCorrect && /^(--|\+\+)/.exec(expected)?.[0]) || ''
  const written = expected.slice(prefix.length)
  // JavaScript takes "(?i)" and "/i" only as a flag.
  const source = written.replace(/^\(\?i\)|\/i$/g, '')
  const flags = source === written ? '' : 'i'
  const anywhere = new RegExp(source, `g${flags}`)
  if (prefix !== '++')
    return whole(source, flags).test(text) === (prefix !== '--') ? text : undefined
  if (!anywhere.test(text)) return undefined
  return text.replace(anywhere, (found) => found && `${markStart}${found}${markEnd}`)
}
