import type { Visitor } from './visitor.ts'

export type { Visitor }

/**
 * The default export of a feature's `tour.ts`: its walks, by title. Every walk runs once at each
 * window width, with an empty browser profile and a practice site of its own. A file that also
 * exports `onlyWidth` runs at that width alone, and one that exports `languages` in each of those.
 */
export type Tour = Record<string, (app: Visitor) => Promise<void>>
