import type { Fault } from '../http/faults.ts'

/* Each line is something that real sites may do, but the other practice sites do not. */

/** Functions that are not offered. */
export const functionsOff = [
  'core_course_check_updates',
  'core_course_get_courses_by_field',
  'core_enrol_get_enrolled_users',
  'core_message_get_blocked_users',
  'core_message_get_unread_conversations_count',
  'core_user_get_users_by_field',
  'mod_choice_get_choice_results',
  'mod_feedback_get_current_completed_tmp',
  'mod_feedback_get_last_completed',
  'mod_glossary_get_entries_by_date',
  'tool_mobile_get_autologin_key',
]

/** Optional members that are left out even if there is something to tell. Empty ones always are. */
export const withheld = new Set([
  // People
  'profileimageurl',
  'userpictureurl',
  'usermodifiedpictureurl',
  // Files
  'filesize',
  'mimetype',
  // Courses
  'contacts',
  'progress',
  'sortorder',
  // Activities
  'gradingstatus',
  'introfiles',
  'istracked',
  'timecreated',
])

/** Lists whose order is not promised come the other way round. */
export const unordered = new Set(['groupedbycourse', 'plugins', 'posts', 'statuses'])

/** People who have left. Their work is still there. */
export const gone = ['wei', 'helen']

/** Names as they are stored: with a translation, and with entities. */
export const spell = (name: string) =>
  `<span lang="en" class="multilang">${name.replace(' ', '&#32;')}</span>` +
  `<span lang="eo" class="multilang">La ${name}</span>`

export const faults: Fault[] = [
  { delay: 100 },
  { on: 'pluginfile.php', speed: 400_000 },
  { on: 'server.php', every: 40, status: 429, retryAfter: 1 },
]
