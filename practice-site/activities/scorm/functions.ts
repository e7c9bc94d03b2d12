/*
 * Answers the web service calls about SCORM packages. A call names a package or one of its SCOs;
 * both ways lead through `openScorm` to the module, the package record and the caller's own
 * attempts. Tracks are stored by attempt, SCO and element, and come back both as the learner's
 * data and as the values a player starts with. Storing them also updates the grade, the completion
 * and the time by which changes are noticed.
 */
import type { ScoRecord } from '../../../src/addons/mod/scorm/wire.ts'
import { areaOf } from '../../areas.ts'
import { now } from '../../content/dates.ts'
import { filesIn, fileUrl } from '../../files/files.ts'
import { define, type Call, type Functions } from '../../functions/define.ts'
import { setGrade } from '../../rules/gradebook.ts'
import { flag, int, list, optional, record, text } from '../../parameters.ts'
import { findById } from '../../records.ts'
import { need } from '../../refusal.ts'
import { openSource, sha256 } from '../../files/sources.ts'
import type { CourseModule, SiteState } from '../../state.ts'
import { complete, defineList, defineView, describeInstance, openInstance } from '../modules.ts'
import type { ScormPackage } from './content.ts'

/**
 * Besides giving defaults, the keys decide which stored elements are passed on in `defaultdata`.
 */
const startValues = {
  'cmi.core.lesson_location': '',
  'cmi.core.lesson_status': '',
  'cmi.core.score.raw': '',
  'cmi.core.score.max': '',
  'cmi.core.score.min': '',
  'cmi.core.total_time': '00:00:00',
  'cmi.core.exit': '',
  'cmi.suspend_data': '',
  'cmi.comments': '',
}

export function findScorm({ scorms }: SiteState, id: number): ScormPackage {
  return findById(scorms, id, 'SCORM package')
}

/**
 * `attempts` is the stored object, created on the first access, even by a call that only reads.
 * Writing to it changes the state.
 */
function openScorm(call: Call, id: number) {
  const module = openInstance(call, 'scorm', id)
  const scorm = findScorm(call.state, id)
  return { module, scorm, attempts: (scorm.attempts[call.user.id] ??= {}) }
}

/**
 * Some calls name only the SCO, so its package is searched for first. With an id used in two
 * packages, the first would win.
 */
function openBySco(call: Call, scoid: number) {
  const owner = call.state.scorms.find(({ scos }) => scos.some(({ id }) => id === scoid))
  return openScorm(call, need(owner, `SCO ${scoid}`).id)
}

function describeScorm(call: Call, module: CourseModule) {
  // Takes the first file of the area, so a package needs its zip there before it can be described.
  const [zip] = filesIn(call.state, areaOf('module', module.id, 'mod_scorm', 'package'))
  // The order decides: the package's own settings come last and replace these defaults, as with
  // the `maxattempt` of 3. The hash is cut to 40 characters, the length of a SHA-1 in hexadecimal.
  return {
    ...describeInstance(call, module),
    version: 'SCORM_1.2',
    scormtype: 'local',
    reference: zip.name,
    packageurl: fileUrl(call.site, zip),
    packagesize: openSource(zip.source).size,
    sha1hash: sha256(zip.source).slice(0, 40),
    protectpackagedownloads: false,
    maxgrade: module.maxgrade,
    grademethod: 1,
    whatgrade: 0,
    displayattemptstatus: 1,
    displaycoursestructure: true,
    timeopen: 0,
    timeclose: 0,
    ...findScorm(call.state, module.instance).settings,
  }
}

/**
 * Turns an object into the element and value pairs of the web service, with numbers as text: `{ a:
 * 1 }` gives element "a" with value "1".
 */
const toList = (values: Record<string, string | number>) =>
  Object.entries(values).map(([element, value]) => ({ element, value: String(value) }))

/**
 * Describes one SCO for one attempt. Without tracks it still gives a full set of start values. In
 * `userdata` a track replaces an extra property of the same name, and the computed `status` and
 * `score_raw` replace both.
 */
function describeUserData({ user }: Call, sco: ScoRecord, tracks: Record<string, string> = {}) {
  const properties = Object.fromEntries(
    sco.extradata?.map(({ element, value }) => [element, value]) ?? [],
  )
  // The runtime's "not attempted" is written without the space in `userdata`; a missing status
  // becomes empty.
  const status = (tracks['cmi.core.lesson_status'] ?? '').replace('not attempted', 'notattempted')
  // Decides `cmi.core.entry`: no status gives "ab-initio", a status with exit "suspend" gives
  // "resume", and a status with another exit an empty text.
  const resumes = tracks['cmi.core.exit'] === 'suspend'
  // `??` falls back only for a missing track, so a value that was stored as empty stays empty.
  const stored = Object.entries(startValues).map(([name, value]) => [name, tracks[name] ?? value])
  return {
    scoid: sco.id,
    userdata: toList({
      ...properties,
      ...tracks,
      status,
      score_raw: tracks['cmi.core.score.raw'] ?? '',
    }),
    defaultdata: toList({
      ...Object.fromEntries(stored),
      'cmi.core.student_id': user.username,
      'cmi.core.student_name': `${user.lastname}, ${user.firstname}`,
      'cmi.core.entry': !status ? 'ab-initio' : resumes ? 'resume' : '',
      'cmi.student_data.mastery_score': properties.masteryscore ?? '',
    }),
  }
}

const counting = { scormid: int, userid: int, ignoremissingcompletion: optional(flag) }
const tracking = { scoid: int, attempt: int, tracks: list(record({ element: text, value: text })) }

export const scormFunctions: Functions = {
  mod_scorm_get_scorms_by_courses: defineList('scorm', 'scorms', describeScorm),

  mod_scorm_get_scorm_scoes: define({ scormid: int }, (call, { scormid }) => ({
    scoes: openScorm(call, scormid).scorm.scos,
  })),

  mod_scorm_get_scorm_attempt_count: define(counting, (call, { scormid }) => ({
    attemptscount: Object.keys(openScorm(call, scormid).attempts).length,
  })),

  mod_scorm_get_scorm_user_data: define(
    { scormid: int, attempt: int },
    (call, { scormid, attempt }) => {
      // An attempt without tracks is no error: the SCOs are listed with their start values, which
      // is what a new attempt needs.
      const { scorm, attempts } = openScorm(call, scormid)
      return {
        data: scorm.scos.map((sco) => describeUserData(call, sco, attempts[attempt]?.[sco.id])),
      }
    },
  ),

  mod_scorm_get_scorm_sco_tracks: define(
    { scoid: int, userid: int, attempt: int },
    (call, { scoid, attempt }) => ({
      data: { attempt, tracks: toList(openBySco(call, scoid).attempts[attempt]?.[scoid] ?? {}) },
    }),
  ),

  mod_scorm_insert_scorm_tracks: define(tracking, (call, { scoid, attempt, tracks }) => {
    const { module, scorm, attempts } = openBySco(call, scoid)
    // Creates the attempt and the SCO's record as needed, so the attempt counts from the first
    // call on, even with an empty list of tracks.
    const values = ((attempts[attempt] ??= {})[scoid] ??= {})
    // Adds to the earlier values instead of replacing the whole record; a repeated element keeps
    // its last value.
    for (const { element, value } of tracks) values[element] = value
    scorm.timetracked = now()
    // The grade is the highest raw score over the caller's attempts and SCOs: 85 in the first
    // attempt and 60 in the second give 85.
    const all = Object.values(attempts).flatMap((each) => Object.values(each))
    // `|| []` drops missing and empty scores, which `Number` would turn into NaN or 0. The text
    // "0" is kept as a real score.
    const scores = all.flatMap((each) => each['cmi.core.score.raw'] || []).map(Number)
    if (scores.length) setGrade(call.state, module.id, call.user.id, { grade: Math.max(...scores) })
    // Looks at the SCO's merged values, so a status from an earlier call counts as well. Passing
    // one SCO is enough.
    if (values['cmi.core.lesson_status'] === 'passed') complete(module, call.user.id)
    return { trackids: tracks.map((_, index) => index + 1), warnings: [] }
  }),

  mod_scorm_launch_sco: define({ scormid: int, scoid: int }, (call, { scormid }) => {
    openScorm(call, scormid)
    return { status: true, warnings: [] }
  }),

  mod_scorm_view_scorm: defineView('scorm', 'scormid'),
}
