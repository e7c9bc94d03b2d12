/*
 * Ties each type name of the question bank to the object that renders and grades it. The table is
 * also the source of the types: BankQuestion is computed from it, so a new entry extends the union
 * as well.
 */
import type { QuestionType } from '../question-type.ts'
import { choice } from './choice.ts'
import { description } from './description.ts'
import { dragIntoText, dragOntoImage } from './drops.ts'
import { essay } from './essay.ts'
import { gapSelect } from './gapselect.ts'
import { dragMarkers } from './markers.ts'
import { match, randomMatch } from './match.ts'
import { multianswer } from './multianswer.ts'
import { numerical, shortAnswer } from './typed.ts'

const questionTypes = {
  calculated: numerical,
  calculatedmulti: choice,
  calculatedsimple: numerical,
  ddimageortext: dragOntoImage,
  ddmarker: dragMarkers,
  ddwtos: dragIntoText,
  description,
  essay,
  gapselect: gapSelect,
  match,
  multianswer,
  multichoice: choice,
  numerical,
  randomsamatch: randomMatch,
  shortanswer: shortAnswer,
  truefalse: choice,
  // A plug-in of this site, which the application does not know.
  formula: shortAnswer,
}

type TypeName = keyof typeof questionTypes
type QuestionOf<T> = T extends QuestionType<infer Q> ? Q : never

/** A question of any type. */
export type BankQuestion = {
  [Name in TypeName]: { type: Name } & QuestionOf<(typeof questionTypes)[Name]>
}[TypeName]

export function typeOf(question: BankQuestion): QuestionType<BankQuestion> {
  // The lookup gives a union of objects that expect different questions, hence the cast. It holds
  // as long as callers pass the result the same question they looked it up with.
  return questionTypes[question.type] as QuestionType<BankQuestion>
}
