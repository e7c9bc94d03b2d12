import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import ts from 'typescript'
import type { AnswerShape } from '../src/core/sites/calls/answer-shapes.ts'

const source = fileURLToPath(new URL('../src', import.meta.url))

/** The `Answers` of `core/sites/wire.ts`, with what every feature adds to them. It takes about a second. */
export function readAnswerTypes(): { checker: ts.TypeChecker; answers: ts.Type } {
  const program = ts.createProgram(listWireFiles(), {
    strict: true,
    allowImportingTsExtensions: true,
    noEmit: true,
    module: ts.ModuleKind.ESNext,
    moduleResolution: ts.ModuleResolutionKind.Bundler,
    lib: ['lib.es5.d.ts'],
    types: [],
    paths: { '@/*': [join(source, '*')] },
  })
  const checker = program.getTypeChecker()
  const file = program.getSourceFile(join(source, 'core/sites/wire.ts'))
  const shared = file && checker.getSymbolAtLocation(file)
  const declared = shared?.exports?.get(ts.escapeLeadingUnderscores('Answers'))
  if (!declared) throw new Error('core/sites/wire.ts does not declare the Answers.')
  return { checker, answers: checker.getDeclaredTypeOfSymbol(declared) }
}

export function listWireFiles(): string[] {
  return readdirSync(source, { recursive: true, encoding: 'utf8' })
    .filter((file) => /\bwire\.ts$/.test(file))
    .map((file) => join(source, file))
}

/** How the answers of each function can be told from those of a gateway. */
export function readAnswerShapes(): Record<string, AnswerShape> {
  const { checker, answers } = readAnswerTypes()
  const shapeOf = (type: ts.Type): AnswerShape => {
    if (checker.isArrayType(type)) return 'array'
    if (type.flags & ts.TypeFlags.NumberLike) return 'number'
    if (type.flags & ts.TypeFlags.BooleanLike) return 'boolean'
    const members = type.getProperties()
    const required = members.filter(({ flags }) => !(flags & ts.SymbolFlags.Optional))
    const names = (required.length ? required : members).map(({ name }) => name)
    // Where nothing is needed, a site may answer warnings alone, or an empty record.
    if (!required.length) return [...names, 'warnings', '']
    return members.some(({ name }) => name === 'warnings') ? [...names, 'warnings'] : names
  }
  return Object.fromEntries(
    answers.getProperties().map((each) => [each.name, shapeOf(checker.getTypeOfSymbol(each))]),
  )
}
