import { roundToDecimals } from '@/core/util/numbers'
import type { ScoTrack, UserData, Values } from '../types'
import type { ScoRecord, Track } from '../wire'

export const statusElement = 'cmi.core.lesson_status'
export const startTimeElement = 'x.start.time'
const scoreElement = 'cmi.core.score.raw'

/** Computed from the other values, and never stored. */
const derivedFields = [
  'status',
  'score_raw',
  'total_time',
  'session_time',
  'student_id',
  'student_name',
  'credit',
  'mode',
  'entry',
]

/** The elements that start with their stored value, or else with this one. */
const storedDefaults = {
  'cmi.core.total_time': '00:00:00',
  'cmi.core.lesson_location': '',
  'cmi.core.lesson_status': '',
  'cmi.core.score.raw': '',
  'cmi.core.score.max': '',
  'cmi.core.score.min': '',
  'cmi.core.exit': '',
  'cmi.suspend_data': '',
  'cmi.comments': '',
  'cmi.student_preference.language': '',
  'cmi.student_preference.audio': '0',
  'cmi.student_preference.speed': '0',
  'cmi.student_preference.text': '0',
}

/** Whether a track is the learner's. Names without a dot are properties of the SCO, and never sent. */
export const isLearnerValue = ({ element }: Track) => element.includes('.')

/** Whether a track is the learner's work. The values below are also written when a part is only opened. */
export const isWork = (track: Track) =>
  isLearnerValue(track) && !['cmi.core.exit', 'cmi.core.total_time'].includes(track.element)

/** A track as text, for comparing: the runtime keeps scores as numbers, and the site sends texts. */
const asText = ({ scoid, element, value }: ScoTrack) => `${scoid} ${element} ${value}`

export function toValues(tracks: Track[]): Values {
  return Object.fromEntries(tracks.map(({ element, value }) => [element, value]))
}

/** All stored values of an attempt. */
export function toTracks(data: UserData): ScoTrack[] {
  return Object.values(data).flatMap(({ scoid, userdata }) =>
    Object.entries(userdata)
      .filter(([element]) => !derivedFields.includes(element))
      .map(([element, value]) => ({ scoid, element, value })),
  )
}

/** A copy with the tracks written into it, and without the default data. */
export function withTracks(data: UserData, tracks: ScoTrack[] = []): UserData {
  const result: UserData = {}
  for (const { scoid, userdata } of Object.values(data)) {
    result[scoid] = { scoid, userdata: { ...userdata } }
  }
  for (const { scoid, element, value } of tracks) {
    result[scoid] ??= { scoid, userdata: {} }
    result[scoid].userdata[element] = value
  }
  return result
}

/** A copy in which the derived `status` of each SCO follows its tracks. */
export function withStatuses(data: UserData): UserData {
  const statuses = Object.values(data).map(({ scoid, userdata }) => ({
    scoid,
    element: 'status',
    value: statusOf(userdata) || (userdata.status ?? ''),
  }))
  return withTracks(data, statuses)
}

export function statusOf(values: Values): Track['value'] {
  const stored = values[statusElement] ?? values['cmi.completion_status'] ?? ''
  return stored === 'not attempted' ? 'notattempted' : stored
}

/** The tracks without repetitions. Two values of one element both stay. */
export function distinctTracks(tracks: ScoTrack[]): ScoTrack[] {
  const plain = tracks.map(({ scoid, element, value }) => ({ scoid, element, value }))
  return [...new Map(plain.map((track) => [asText(track), track])).values()]
}

/** Applies the site's rules for storing: the first start time stays, and a score may force completion. */
export function applyStoringRules(
  tracks: Track[],
  stored: Values,
  forcesCompleted: boolean,
): Track[] {
  const written = toValues(tracks)
  if (stored[startTimeElement]) delete written[startTimeElement]
  const { [statusElement]: status, [scoreElement]: score = '' } = { ...stored, ...written }
  const isAffected = statusElement in written || scoreElement in written
  if (forcesCompleted && isAffected && status === 'incomplete' && score !== '') {
    written[statusElement] = 'completed'
  }
  return Object.entries(written).map(([element, value]) => ({ element, value }))
}

/**
 * Whether nobody else has written into an attempt on the site since the snapshot. The `unconfirmed`
 * tracks were sent without an answer, so the site may or may not have them.
 */
export function snapshotEquals(
  snapshot: UserData,
  site: UserData,
  unconfirmed: ScoTrack[] = [],
): boolean {
  const [before, now] = [snapshot, site].map((data) => toTracks(data).filter(isLearnerValue))
  const ours = new Set([...before, ...unconfirmed].map(asText))
  return (
    now.every((track) => ours.has(asText(track))) &&
    before.every(({ scoid, element }) => site[scoid]?.userdata[element] !== undefined)
  )
}

interface Student {
  username?: string
  fullname?: string
}

/** Builds from stored tracks what the site would answer for the attempt. */
export function rebuildUserData(tracks: ScoTrack[], scos: ScoRecord[], student: Student): UserData {
  const data = withTracks({}, tracks)
  for (const { id } of scos) data[id] ??= { scoid: id, userdata: {} }
  for (const entry of Object.values(data)) {
    entry.userdata = { ...entry.userdata, ...deriveFields(entry.userdata, student) }
    entry.defaultdata = defaultsOf(
      entry.userdata,
      scos.find(({ id }) => id === entry.scoid),
    )
  }
  return data
}

function deriveFields(values: Values, { username = '', fullname = '' }: Student): Values {
  const status = statusOf(values)
  const score = parseFloat(String(values[scoreElement] ?? values['cmi.score.raw']))
  const resumes = values['cmi.core.exit'] === 'suspend'
  return {
    status,
    score_raw: Number.isNaN(score) ? '' : roundToDecimals(score, 2),
    total_time: values['cmi.core.total_time'] ?? values['cmi.total_time'] ?? '00:00:00',
    session_time: values['cmi.core.session_time'] ?? values['cmi.session_time'] ?? '00:00:00',
    student_id: username,
    student_name: fullname,
    mode: 'normal',
    credit: 'credit',
    entry: !status ? 'ab-initio' : resumes ? 'resume' : '',
  }
}

function defaultsOf(values: Values, sco?: ScoRecord): Values {
  const stored = Object.entries(storedDefaults).map(([name, value]) => [
    name,
    values[name] ?? value,
  ])
  return {
    'cmi.core.student_id': values.student_id,
    'cmi.core.student_name': values.student_name,
    'cmi.core.lesson_mode': values.mode,
    'cmi.core.credit': values.credit,
    'cmi.core.entry': values.entry,
    'cmi.student_data.mastery_score': values.masteryscore ?? '',
    'cmi.student_data.max_time_allowed': values.max_time_allowed ?? '',
    'cmi.student_data.time_limit_action': values.time_limit_action ?? '',
    ...(sco && { 'cmi.launch_data': sco.launch }),
    ...Object.fromEntries(stored),
  }
}
