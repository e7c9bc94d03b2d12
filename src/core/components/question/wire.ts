/** One question of an attempt. */
export interface SiteQuestion {
  /** Its place in the attempt, from 1. */
  slot: number
  /** Such as "shortanswer". */
  type: string
  /** The number that the user sees; an information item has none. */
  number?: number
  /** The question as the site's own pages show it, with its controls and scripts. */
  html: string
  /** Grows with every step that the site has recorded; answers to an older step are refused. */
  sequencecheck?: number
  /** The name of a question state. */
  state?: string
  /** The state as the site words it. */
  status?: string
}
