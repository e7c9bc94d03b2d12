import ts from 'typescript'
import { readAnswerTypes } from '../../build-tools/answer-types.ts'
import { unordered, withheld } from './oddities.ts'

let types: ReturnType<typeof readAnswerTypes> | undefined

/**
 * Changes an answer as far as the application's `wire.ts` files allow: members that may be missing are
 * missing, numbers are text, and flags are numbers.
 */
export function answerOddly(called: string, answer: unknown): unknown {
  return changeMember(loadAnswerTypes().answers, called, answer)
}

/** The first call takes a second, in which the site answers nobody. */
export function loadAnswerTypes() {
  return (types ??= readAnswerTypes())
}

function change(value: unknown, type: ts.Type): unknown {
  const forms = type.isUnion() ? type.types : [type]
  const canBe = (flags: ts.TypeFlags) => forms.some((form) => form.flags & flags)
  if (typeof value === 'number' && canBe(ts.TypeFlags.StringLike)) return String(value)
  if (typeof value === 'boolean' && canBe(ts.TypeFlags.NumberLike)) return Number(value)
  if (Array.isArray(value)) {
    const element = forms.map((form) => form.getNumberIndexType()).find(Boolean)
    return element ? value.map((each) => change(each, element)) : value
  }
  if (typeof value !== 'object' || !value) return value
  const members = Object.entries(value).map(([name, member]) => {
    const owner = forms.find((form) => form.getProperty(name) ?? form.getStringIndexType())
    return [name, owner ? changeMember(owner, name, member) : member]
  })
  return Object.fromEntries(members)
}

/** Undefined, which JSON leaves out, for a member that may be missing. */
function changeMember(owner: ts.Type, name: string, value: unknown): unknown {
  const property = owner.getProperty(name)
  const type = property
    ? loadAnswerTypes().checker.getTypeOfSymbol(property)
    : owner.getStringIndexType()
  if (!type) return value
  const isOptional = !!property && !!(property.flags & ts.SymbolFlags.Optional)
  const isEmpty = value === null || value === '' || (Array.isArray(value) && !value.length)
  if (isOptional && (isEmpty || withheld.has(name))) return undefined
  const changed = change(value, type)
  return Array.isArray(changed) && unordered.has(name) ? changed.reverse() : changed
}
