/**
 * The JSON type of a function's answers, or the members of which each has at least one. An empty name among them stands
 * for a record without any.
 */
export type AnswerShape = 'array' | 'boolean' | 'number' | readonly string[]

/** By function. The build fills it from the types in the `wire.ts` files. */
export const answerShapes: Readonly<Record<string, AnswerShape>> = {}
