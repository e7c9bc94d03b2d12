/**
 * The JSON type of a function's answers, or a list of members, of which every answer has at least one. An
 * empty name in the list allows an empty record, too.
 */
export type AnswerShape = 'array' | 'boolean' | 'number' | readonly string[]

/** The shape of each function's answers. The build fills it in from the types in the `wire.ts` files. */
export const answerShapes: Readonly<Record<string, AnswerShape>> = {}
