/** An element of the SCORM 1.2 data model. */
export interface Definition {
  /**
   * Seen from the package: "w" makes a read fail with 404. Writes do not look at this field but at
   * whether there is a format.
   */
  mod: 'r' | 'w' | 'rw'
  /**
   * Has to match the whole value. An element without a format cannot be written, and gives 402 or
   * 403.
   */
  format?: RegExp
  /**
   * Both ends are included. It is checked after the format, and a value with a range is stored as
   * a number instead of text.
   */
  range?: [lowest: number, highest: number]
  /** The element's first value; without one, it is taken from the SCO's default data. */
  defaultvalue?: string
}

/**
 * "[^]" matches line breaks too, which a dot would not, so a text of several lines is accepted up
 * to its maximum length.
 */
const CMIString256 = /^[^]{0,255}$/
const CMIString4096 = /^[^]{0,4096}$/
/**
 * Minutes and seconds stop at 59, so "12:60:00" is refused.
 */
const CMITime = /^[0-2]\d:[0-5]\d:[0-5]\d(\.\d{1,2})?$/
/**
 * A duration takes two to four digits for the hours, and its minutes and seconds may go up to 99.
 * "0001:30:00.5" fits, while a decimal comma does not.
 */
const CMITimespan = /^\d{2,4}:\d\d:\d\d(\.\d{1,2})?$/
const CMISInteger = /^-?\d+$/
/**
 * At most three digits before the point. The empty string fits as well, and so do a lone "-" or
 * ".", which only the range check turns down because they are no numbers.
 */
const CMIDecimal = /^-?\d{0,3}(\.\d*)?$/
/**
 * The class runs from "!" to "~", the visible ASCII characters, so a space is refused, as in "a
 * b".
 */
const CMIIdentifier = /^[!-~]{0,255}$/
const CMIFeedback = CMIString256
const CMIStatus = /^(passed|completed|failed|incomplete|browsed)$/
/**
 * Used for objectives, whose status may be set back to "not attempted"; a package cannot do that
 * to the status of the SCO itself.
 */
const CMIStatus2 = /^(passed|completed|failed|incomplete|browsed|not attempted)$/
/**
 * The empty last alternative lets a package clear the exit.
 */
const CMIExit = /^(time-out|suspend|logout|)$/
const CMIType = /^(true-false|choice|fill-in|matching|performance|sequencing|likert|numeric)$/
const CMIResult = /^(correct|wrong|unanticipated|neutral|\d{0,3}(\.\d*)?)$/
const NAVEvent = /^(previous|continue)$/
/**
 * Finds an index in either spelling, "_0." or ".0.". The dot after it is required, so a number at
 * the very end of a name is no index. The expression is global and shared: use it with replace or
 * matchAll, as test and exec would carry their position over to the next call.
 */
const CMIIndex = /[._](\d+)\./g

/**
 * Leaving out the format is what makes the element read only for LMSSetValue.
 */
const readOnly = (defaultvalue?: string): Definition => ({ mod: 'r', defaultvalue })
const writeOnly = (format: RegExp, more?: object): Definition => ({ mod: 'w', format, ...more })
const readWrite = (format: RegExp, more?: object): Definition => ({ mod: 'rw', format, ...more })
const empty = { defaultvalue: '' }
/**
 * Shared by the three scores of the SCO. The objectives spread it into copies, because theirs
 * start out empty.
 */
const score = readWrite(CMIDecimal, { range: [0, 100] })

export const scoreChildren = 'raw,min,max'

/** "n" stands for an index. */
export const dataModel = new Map<string, Definition>(
  Object.entries({
    'cmi._children': readOnly(
      'core,suspend_data,launch_data,comments,objectives,student_data,student_preference,interactions',
    ),
    'cmi._version': readOnly('3.4'),
    'cmi.core._children': readOnly(
      'student_id,student_name,lesson_location,credit,lesson_status,entry,score,total_time,lesson_mode,exit,session_time',
    ),
    'cmi.core.student_id': readOnly(),
    'cmi.core.student_name': readOnly(),
    'cmi.core.lesson_location': readWrite(CMIString256),
    'cmi.core.credit': readOnly(),
    'cmi.core.lesson_status': readWrite(CMIStatus),
    'cmi.core.entry': readOnly(),
    'cmi.core.score._children': readOnly(scoreChildren),
    'cmi.core.score.raw': score,
    'cmi.core.score.max': score,
    'cmi.core.score.min': score,
    'cmi.core.total_time': readOnly(),
    'cmi.core.lesson_mode': readOnly(),
    'cmi.core.exit': writeOnly(CMIExit),
    'cmi.core.session_time': writeOnly(CMITimespan, { defaultvalue: '00:00:00' }),
    'cmi.suspend_data': readWrite(CMIString4096),
    'cmi.launch_data': readOnly(),
    'cmi.comments': readWrite(CMIString4096),
    'cmi.evaluation.comments._count': readOnly('0'),
    'cmi.evaluation.comments._children': readOnly('content,location,time'),
    'cmi.evaluation.comments.n.content': readWrite(CMIString256, empty),
    'cmi.evaluation.comments.n.location': readWrite(CMIString256, empty),
    'cmi.evaluation.comments.n.time': readWrite(CMITime, empty),
    'cmi.comments_from_lms': readOnly(),
    'cmi.objectives._children': readOnly('id,score,status'),
    'cmi.objectives._count': readOnly('0'),
    'cmi.objectives.n.id': readWrite(CMIIdentifier),
    'cmi.objectives.n.score._children': readOnly(),
    'cmi.objectives.n.score.raw': { ...score, ...empty },
    'cmi.objectives.n.score.min': { ...score, ...empty },
    'cmi.objectives.n.score.max': { ...score, ...empty },
    'cmi.objectives.n.status': readWrite(CMIStatus2),
    'cmi.student_data._children': readOnly('mastery_score,max_time_allowed,time_limit_action'),
    'cmi.student_data.mastery_score': readOnly(),
    'cmi.student_data.max_time_allowed': readOnly(),
    'cmi.student_data.time_limit_action': readOnly(),
    'cmi.student_preference._children': readOnly('audio,language,speed,text'),
    'cmi.student_preference.audio': readWrite(CMISInteger, { range: [-1, 100] }),
    'cmi.student_preference.language': readWrite(CMIString256),
    'cmi.student_preference.speed': readWrite(CMISInteger, { range: [-100, 100] }),
    'cmi.student_preference.text': readWrite(CMISInteger, { range: [-1, 1] }),
    'cmi.interactions._children': readOnly(
      'id,objectives,time,type,correct_responses,weighting,student_response,result,latency',
    ),
    'cmi.interactions._count': readOnly('0'),
    'cmi.interactions.n.id': writeOnly(CMIIdentifier),
    'cmi.interactions.n.objectives._count': readOnly(),
    'cmi.interactions.n.objectives.n.id': writeOnly(CMIIdentifier),
    'cmi.interactions.n.time': writeOnly(CMITime),
    'cmi.interactions.n.type': writeOnly(CMIType),
    'cmi.interactions.n.correct_responses._count': readOnly(),
    'cmi.interactions.n.correct_responses.n.pattern': writeOnly(CMIFeedback),
    'cmi.interactions.n.weighting': writeOnly(CMIDecimal, { range: [-100, 100] }),
    'cmi.interactions.n.student_response': writeOnly(CMIFeedback),
    'cmi.interactions.n.result': writeOnly(CMIResult),
    'cmi.interactions.n.latency': writeOnly(CMITimespan),
    'nav.event': writeOnly(NAVEvent, empty),
  }),
)

export const errorTexts = new Map([
  ['0', 'No error'],
  ['101', 'General exception'],
  ['201', 'Invalid argument error'],
  ['202', 'Element cannot have children'],
  ['203', 'Element not an array - cannot have count'],
  ['301', 'Not initialized'],
  ['401', 'Not implemented error'],
  ['402', 'Invalid set value, element is a keyword'],
  ['403', 'Element is read only'],
  ['404', 'Element is write only'],
  ['405', 'Incorrect data type'],
])

/**
 * Gives the key for a lookup in dataModel: both "cmi.interactions_0.id" and
 * "cmi.interactions.0.id" become "cmi.interactions.n.id". A name that already holds a literal "n"
 * comes out unchanged and is found too, so whoever writes has to refuse it separately.
 */
export const modelName = (element: string) => element.replace(CMIIndex, '.n.')
/** An element's name as packages write it: "cmi.interactions.0.id". */
export const dottedName = (element: string) => element.replace(CMIIndex, '.$1.')
/** An element's name as the site and the offline store write it: "cmi.interactions_0.id". */
export const trackName = (element: string) => element.replace(CMIIndex, '_$1.')

/** The arrays along a dotted name, outermost first: the name of each one's count, and the index. */
export function arraysOf(element: string): { count: string; index: number }[] {
  // The match starts at the separator before the index, so the slice ends with the array's own
  // name. "cmi.interactions.0.objectives.1.id" gives "cmi.interactions._count" with 0, then
  // "cmi.interactions.0.objectives._count" with 1.
  return [...element.matchAll(CMIIndex)].map((match) => ({
    count: `${element.slice(0, match.index)}._count`,
    index: Number(match[1]),
  }))
}
