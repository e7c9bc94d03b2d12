/*
 * Decides from the stored statuses whether a prerequisite script holds. The script is cut into one
 * shared token list, which the nested functions consume from the front, going from the loosest
 * operator, "|", down to "~" and brackets. Whatever stands between operators goes to evalOperand
 * whole, since a set or a comparison contains none of the characters that split the script.
 */
import { ExpectedError } from '@/kernel/log'
import type { Values } from './types'

/** The user data of the SCOs, by identifier. */
type TrackData = Map<string, Values>

const statusNames = new Map([
  ['p', 'passed'],
  ['c', 'completed'],
  ['f', 'failed'],
  ['i', 'incomplete'],
  ['b', 'browsed'],
  ['n', 'notattempted'],
  ['not attempted', 'notattempted'],
])

export const isDone = (status: unknown) => status === 'completed' || status === 'passed'

/** Evaluates an AICC script, such as "intro & ~(quiz = f | 2*{a,b,c})". Throws when it is malformed. */
export function evalPrerequisites(script: string, data: TrackData): boolean {
  const pieces = script.replace(/&amp;/gi, '&').split(/([&|()~])/)
  const tokens = pieces.map((piece) => piece.trim()).filter(Boolean)
  if (!tokens.length) return true
  const take = (token: string) => tokens[0] === token && !!tokens.shift()
  const fail = (): never => {
    throw new ExpectedError(`The prerequisites "${script}" are malformed.`)
  }

  function or(): boolean {
    const values = [and()]
    while (take('|')) values.push(and())
    return values.some(Boolean)
  }

  function and(): boolean {
    // All operands are parsed before they are combined, as stopping at the first false one would
    // leave tokens unread and the script would count as malformed.
    const values = [not()]
    while (take('&')) values.push(not())
    return values.every(Boolean)
  }

  function not(): boolean {
    if (take('~')) return !not()
    if (take('(')) {
      const value = or()
      return take(')') ? value : fail()
    }
    const token = tokens.shift()
    return !token || '&|)'.includes(token) ? fail() : evalOperand(token, data)
  }

  const value = or()
  return tokens.length ? fail() : value
}

function evalOperand(token: string, data: TrackData): boolean {
  const hasDone = (identifier: string) => isDone(data.get(identifier.trim())?.status)
  const [, least, list] = token.match(/^(\d+)\*\{(.+)\}$/s) ?? []
  if (list) return list.split(',').filter(hasDone).length >= Number(least)
  const [, identifier, operator, right] = token.match(/^(.+)(=|<>)(.+)$/s) ?? []
  if (!operator) return hasDone(token)
  const values = data.get(identifier.trim())
  const status = right.trim().replace(/['"]/g, '')
  // A SCO without data fails both comparisons, so "x<>n" is false for an unknown x. A status that
  // is not in the map is compared as it stands.
  return !!values && (values.status === (statusNames.get(status) ?? status)) === (operator === '=')
}
