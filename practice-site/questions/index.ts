/*
 * The question bank and engine. Nothing here uses Node, so tests in the browser and the gallery can
 * run it too.
 */

export { awkwardQuestions, bank } from './bank.ts'
export { describeQuestion, filesOfQuestions, type RenderOptions } from './render.ts'
export { isActive, type Slot } from './slot.ts'
export { typeOf, type BankQuestion } from './types/index.ts'
export * from './usage.ts'
