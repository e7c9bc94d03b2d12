/*
 * Answers the eight SCORM calls of a package and keeps the session behind them: the current SCO,
 * whether it is initialised, the last error and the pending autocommit. A SCO is loaded,
 * initialised, read and written, then finished or ended with its page. Writes are checked against
 * the data model before they reach the SCO's values, and a commit or finish hands the collected
 * tracks to the host. The values stay in memory per SCO, so one that is launched again continues
 * from them.
 */
import type { Mode, UserData } from '../types'
import type { Track } from '../wire'
import { dataModel, dottedName, errorTexts, modelName } from './data-model'
import { ScoValues } from './sco-values'
import { addTime } from './time'

const autocommitDelay = 60000

export const apiFunctions = [
  'LMSInitialize',
  'LMSFinish',
  'LMSGetValue',
  'LMSSetValue',
  'LMSCommit',
  'LMSGetLastError',
  'LMSGetErrorString',
  'LMSGetDiagnostic',
] as const

export type ApiFunction = (typeof apiFunctions)[number]

export interface RuntimeSetup {
  userData: UserData
  mode: Mode
  /** Whether a finished SCO leads on to the next without asking for it. */
  auto?: boolean
  autocommit?: boolean
}

export interface RuntimeHost {
  /** Takes the tracks and keeps them until they are saved. False while saving fails. */
  save(scoId: number, tracks: Track[]): boolean
  launch?(direction: 'next' | 'previous'): void
}

/**
 * The SCORM 1.2 runtime, without input or output. It runs twice: in the wrapper page, which answers the
 * package at once, and in the application, which replays the calls and saves.
 */
export class ScormRuntime {
  #scoId = 0
  #isInitialised = false
  #error = '0'
  /**
   * Undefined while no autocommit is pending; the write that starts one relies on that.
   */
  #timer: ReturnType<typeof setTimeout> | undefined
  readonly #scos = new Map<number, ScoValues>()

  constructor(
    private readonly setup: RuntimeSetup,
    private readonly host: RuntimeHost,
  ) {}

  get scoId(): number {
    return this.#scoId
  }

  /** Makes another SCO the current one. Call `endPage` first for the previous one. */
  loadSco(scoId: number) {
    this.#scoId = scoId
  }

  /** Call it when the SCO's page is gone. Commits for an unfinished SCO, and lets the next one initialise. */
  endPage() {
    // Has to run while the session is still open, or the last changes would be refused with 301.
    // It also stops the timer. After an LMSFinish it saves nothing, and the error it leaves is
    // reset below.
    this.LMSCommit('')
    if (this.#isInitialised) this.#sco.endSession()
    this.#isInitialised = false
    this.#error = '0'
  }

  LMSInitialize(param: string): string {
    if (param !== '') return this.#answer('201')
    if (this.#isInitialised) return this.#answer('101')
    this.#isInitialised = true
    return this.#answer('0')
  }

  LMSFinish(param: string): string {
    if (param !== '') return this.#answer('201')
    if (!this.#isInitialised) return this.#answer('301')
    // Cleared before saving, so a failed save still ends the session and the SCO can be
    // initialised again.
    this.#isInitialised = false
    const sco = this.#sco
    // Comes before the tracks are collected, so that the final status is among them.
    this.#settleStatus()
    const total = addTime(sco.get('cmi.core.total_time'), sco.get('cmi.core.session_time'))
    const answer = this.#save([...sco.collect(), { element: 'cmi.core.total_time', value: total }])
    const event = sco.get('nav.event')
    sco.endSession(total)
    // Launching comes last: by then this SCO is saved and its session closed, even if the host
    // loads another one at once. A request of the package goes before the auto setting.
    if (event === 'previous') this.host.launch?.('previous')
    else if (event || this.setup.auto) this.host.launch?.('next')
    return answer
  }

  LMSCommit(param: string): string {
    clearTimeout(this.#timer)
    // Without this, the next write would take the old timer for a pending one and start none.
    this.#timer = undefined
    if (param !== '') return this.#answer('201')
    return this.#isInitialised ? this.#save(this.#sco.collect()) : this.#answer('301')
  }

  LMSGetValue(element: string): string {
    this.#error = this.#isInitialised ? readError(modelName(element)) : '301'
    // An error and an empty value both read as an empty string; only the last error tells them
    // apart.
    return this.#error === '0' ? this.#sco.get(dottedName(element)) : ''
  }

  LMSSetValue(element: string, value: string): string {
    return this.#answer(this.#isInitialised ? this.#write(dottedName(element), value) : '301')
  }

  LMSGetLastError(): string {
    return this.#error
  }

  LMSGetErrorString(code: string): string {
    return errorTexts.get(code) ?? ''
  }

  LMSGetDiagnostic(code: string): string {
    return code || this.#error
  }

  get #sco(): ScoValues {
    const { userData, mode } = this.setup
    // Created on first use and then kept, so the user data of the setup is read once for each SCO.
    const sco = this.#scos.get(this.#scoId) ?? new ScoValues(userData[this.#scoId] ?? {}, mode)
    this.#scos.set(this.#scoId, sco)
    return sco
  }

  /** Sets an element's value, and returns the SCORM error code. */
  #write(element: string, value: string): string {
    const definition = dataModel.get(modelName(element))
    // A literal "n" as in "cmi.objectives.n.id" is a key of the data model and would pass the
    // lookup.
    if (!definition || element.includes('.n.')) return '201'
    const { format, range } = definition
    if (!format) return /\._(version|children|count)$/.test(element) ? '402' : '403'
    if (!format.test(value)) return '405'
    const sco = this.#sco
    // False when an index skips ahead, such as 1 in an empty array.
    if (!sco.reserve(element)) return '201'
    // Later writes do not postpone a pending commit, so the delay counts from the first change.
    if (this.setup.autocommit) this.#timer ??= setTimeout(() => this.LMSCommit(''), autocommitDelay)
    if (!range) {
      // Comments add up: "a" followed by "b" is stored as "ab".
      sco.set(element, element === 'cmi.comments' ? sco.get(element) + value : value)
      return '0'
    }
    const number = Number(value)
    // Written as a negation so that NaN, from a value such as "-", is refused too. An empty value
    // counts as 0.
    if (!(number >= range[0] && number <= range[1])) return '405'
    sco.set(element, number)
    return '0'
  }

  #settleStatus() {
    const { mode } = this.setup
    const sco = this.#sco
    const status = 'cmi.core.lesson_status'
    if (sco.get(status) === 'not attempted') {
      sco.set(status, mode === 'browse' ? 'browsed' : 'completed')
    }
    const mastery = parseFloat(sco.get('cmi.student_data.mastery_score'))
    const score = parseFloat(sco.get('cmi.core.score.raw'))
    // Without a mastery score or a raw score the status stays as it is. With both, the comparison
    // overrides even a status the package has set: 79.5 against 80 gives "failed".
    if (mode !== 'normal' || Number.isNaN(mastery) || Number.isNaN(score)) return
    sco.set(status, score >= mastery ? 'passed' : 'failed')
  }

  #save(tracks: Track[]): string {
    return this.#answer(this.host.save(this.#scoId, tracks) ? '0' : '101')
  }

  /**
   * Records the error and returns the text "true" or "false", as the SCORM functions answer in
   * strings.
   */
  #answer(error: string): string {
    this.#error = error
    return String(error === '0')
  }
}

function readError(name: string): string {
  const definition = dataModel.get(name)
  if (definition) return definition.mod === 'w' ? '404' : '0'
  // "cmi.core.lesson_status._count" has a known parent and gives 203, while "cmi.core._count"
  // gives 201, since "cmi.core" is no element itself. Without a match the parent is undefined,
  // which also ends in 201.
  const [, parent, keyword] = name.match(/^(.*)\._(children|count)$/) ?? []
  if (!dataModel.has(parent)) return '201'
  return keyword === 'children' ? '202' : '203'
}
