import { readdirSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import ts from 'typescript'
import { unordered, withheld } from './oddities.ts'

let checker: ts.TypeChecker
let answers: ts.Type | undefined

/**
 * Changes an answer as far as the application's `wire.ts` files allow: members that may be missing are
 * missing, numbers are text, and flags are numbers.
 */
export function answerOddly(called: string, answer: unknown): unknown {
  return changeMember(loadAnswerTypes(), called, answer)
}

/** The first call takes seconds, in which the site answers nobody. */
export function loadAnswerTypes(): ts.Type {
  return (answers ??= readAnswerTypes())
}

/** The `Answers` of `core/sites/wire.ts`, with what every feature adds to them. */
function readAnswerTypes(): ts.Type {
  const source = fileURLToPath(new URL('../../src/', import.meta.url))
  const files = readdirSync(source, { recursive: true, encoding: 'utf8' })
    .filter((file) => /\bwire\.ts$/.test(file))
    .map((file) => source + file)
  const program = ts.createProgram(files, {
    strict: true,
    allowImportingTsExtensions: true,
    noEmit: true,
    module: ts.ModuleKind.ESNext,
    moduleResolution: ts.ModuleResolutionKind.Bundler,
    lib: ['lib.es5.d.ts'],
    types: [],
    paths: { '@/*': [`${source}*`] },
  })
  checker = program.getTypeChecker()
  const file = program.getSourceFile(`${source}core/sites/wire.ts`)
  const shared = file && checker.getSymbolAtLocation(file)
  const declared = shared?.exports?.get(ts.escapeLeadingUnderscores('Answers'))
  if (!declared) throw new Error('core/sites/wire.ts does not declare the Answers.')
  return checker.getDeclaredTypeOfSymbol(declared)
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
  const type = property ? checker.getTypeOfSymbol(property) : owner.getStringIndexType()
  if (!type) return value
  const isOptional = !!property && !!(property.flags & ts.SymbolFlags.Optional)
  const isEmpty = value === null || value === '' || (Array.isArray(value) && !value.length)
  if (isOptional && (isEmpty || withheld.has(name))) return undefined
  const changed = change(value, type)
  return Array.isArray(changed) && unordered.has(name) ? changed.reverse() : changed
}
