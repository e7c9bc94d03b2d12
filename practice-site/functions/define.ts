import type { Answers } from '../../src/core/sites/wire.ts'
import type { Login } from '../accounts.ts'
import { readAll, type Shape, type Values } from '../parameters.ts'
import type { PracticeSite } from '../site.ts'
import type { SiteState } from '../state.ts'

/** The context of a call. */
export interface OpenCall {
  site: PracticeSite
  state: SiteState
  /** Formats a stored text with the caller's settings; `area` holds the text's files. */
  text(stored: string | undefined, area?: string): string
}

export interface Call extends OpenCall, Login {
  /** The names of all functions that the caller may use. */
  offered: string[]
}

interface Options {
  /** Allowed even before a forced password change, profile completion or policy agreement. */
  beforeDuties?: boolean
}

export interface SiteFunction<C = Call, A = unknown> extends Options {
  answer(call: C, parameters: object): A
}

/** Functions by name. Their results are type-checked against the application's `wire.ts` files. */
export type Functions<C = Call> = Record<string, SiteFunction<C>> & {
  [Name in keyof Answers]?: SiteFunction<C, Answers[Name]>
}

/** A function for people who are signed in. Refuse with `throw new Refusal(…)`. */
export function define<S extends Shape, A>(
  shape: S,
  answer: (call: Call, parameters: Values<S>) => A,
  options: Options = {},
): SiteFunction<Call, A> {
  return { ...options, answer: (call, parameters) => answer(call, readAll(shape, parameters)) }
}

/** A function that anybody may call, without a token. */
export function defineOpen<S extends Shape, A>(
  shape: S,
  answer: (call: OpenCall, parameters: Values<S>) => A,
): SiteFunction<OpenCall, A> {
  return { answer: (call, parameters) => answer(call, readAll(shape, parameters)) }
}
