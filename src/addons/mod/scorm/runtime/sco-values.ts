import type { Mode, UserData } from '../types'
import type { Track } from '../wire'
import { arraysOf, dataModel, dottedName, modelName, scoreChildren, trackName } from './data-model'

type Value = Track['value']

/** The current values of one SCO, and which of them have changed. */
export class ScoValues {
  readonly #values = new Map<string, Value>()
  /** What each element held when it was loaded or last collected. */
  readonly #baselines = new Map<string, Value>()

  constructor({ userdata = {}, defaultdata = {} }: Partial<UserData[number]>, mode: Mode) {
    for (const [element, { defaultvalue }] of dataModel) {
      const value = defaultvalue ?? defaultdata[element]
      if (value === undefined || element.includes('.n.')) continue
      this.#values.set(element, value)
      this.#baselines.set(element, value)
    }
    if ('cmi.comments_from_lms' in defaultdata) {
      this.set('cmi.comments_from_lms', userdata['cmi.comments_from_lms'] ?? '')
    }
    for (const [name, value] of Object.entries(userdata)) {
      if (modelName(name) !== name) this.#load(dottedName(name), value)
    }
    if (!this.get('cmi.core.lesson_status')) this.set('cmi.core.lesson_status', 'not attempted')
    this.set('cmi.core.credit', mode === 'normal' ? 'credit' : 'no-credit')
    this.set('cmi.core.lesson_mode', mode)
  }

  get(element: string): string {
    return String(this.#values.get(element) ?? '')
  }

  set(element: string, value: Value) {
    this.#values.set(element, value)
  }

  /** Makes room for an indexed element. False when an index would leave a gap in its array. */
  reserve(element: string): boolean {
    const [, array, item] = element.match(/^(cmi\.\w+)\.(\d+)\./) ?? []
    const fill = (name: string, value: Value) => {
      const full = `${array}.${item}.${name}`
      if (!this.#values.has(full)) this.set(full, value)
    }
    if (array === 'cmi.objectives') {
      fill('score._children', scoreChildren)
      for (const part of scoreChildren.split(',')) fill(`score.${part}`, '')
    } else if (array === 'cmi.interactions') {
      fill('objectives._count', 0)
      fill('correct_responses._count', 0)
    }
    const fits = arraysOf(element).map(({ count, index }) => {
      const length = Number(this.get(count))
      this.set(count, index === length ? length + 1 : length)
      return index <= length
    })
    return fits.every(Boolean)
  }

  /** The writable elements that have changed since the last call. */
  collect(): Track[] {
    const tracks: Track[] = []
    for (const [element, value] of this.#values) {
      const definition = dataModel.get(modelName(element))
      if (!definition || definition.mod === 'r') continue
      if (!element.startsWith('cmi') || element === 'cmi.core.session_time') continue
      if (value === (this.#baselines.get(element) ?? definition.defaultvalue)) continue
      this.#baselines.set(element, value)
      tracks.push({ element: trackName(element), value })
    }
    return tracks
  }

  /** Prepares the SCO's next launch in the same play, with what the site would answer for it. */
  endSession(totalTime = this.get('cmi.core.total_time')) {
    const resumes = this.get('cmi.core.exit') === 'suspend'
    const isNew = this.get('cmi.core.lesson_status') === 'not attempted'
    this.set('cmi.core.entry', resumes ? 'resume' : isNew ? 'ab-initio' : '')
    this.set('cmi.core.total_time', totalTime)
    this.set('cmi.core.session_time', '00:00:00')
    this.set('nav.event', '')
  }

  #load(element: string, value: Value) {
    this.set(element, value)
    for (const { count, index } of arraysOf(element)) {
      this.set(count, Math.max(Number(this.get(count)), index + 1))
    }
  }
}
