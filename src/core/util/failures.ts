import type { Language } from '@/core/language'

/** The texts of failures that happened here or on the way, and not by the site's decision. */
const localFailures = [
  'qx.core.wsfunctionnotavailable',
  'qx.core.lostconnection',
  'qx.core.userdeleted',
  'qx.core.unexpectederror',
  'qx.core.networkerrormsg',
  'qx.core.serverconnection',
  'qx.core.errorinvalidresponse',
  'qx.core.sitemaintenance',
  'qx.core.upgraderunning',
  'qx.core.nopasswordchangeforced',
  'qx.core.unicodenotsupported',
  'qx.core.usernotfullysetup',
  'qx.login.sitepolicynotagreederror',
  'qx.fileuploader.errormustbeonlinetoupload',
]

const textFields = ['content', 'body', 'message', 'error']

function findTextField(failure: object): string | undefined {
  return textFields.find((name) => Reflect.get(failure, name) !== undefined)
}

/** What a failure says: its text, that of a record's first field that has one, or all of the record. */
export function textOfFailure(failure: unknown): string {
  if (typeof failure !== 'object' || failure === null) return String(failure ?? '')
  const field = findTextField(failure)
  if (field) return textOfFailure(Reflect.get(failure, field))
  try {
    return JSON.stringify(failure)
  } catch {
    return String(failure)
  }
}

/**
 * Whether the site itself refused a request. Callers give up the user's work on a refusal and keep
 * it on every other failure, so whatever can be told to come from elsewhere must not count as one.
 */
export function isRefusal(failure: unknown, language: Language): boolean {
  if (!failure) return false
  if (typeof failure !== 'object') return isRefusalText(String(failure), language)
  if (failure instanceof Error || !Object.keys(failure).length || isFromDevice(failure))
    return false
  // A record around another failure is what that one is.
  const field = findTextField(failure)
  return !field || isRefusal(Reflect.get(failure, field), language)
}

/**
 * Failed file operations and transfers have a `code`, requests that came to nothing the number of an
 * HTTP status. Refusals of a site have neither.
 */
function isFromDevice(failure: object): boolean {
  return 'code' in failure || typeof Reflect.get(failure, 'status') === 'number'
}

function isRefusalText(text: string, language: Language): boolean {
  // A text of one word that begins so is a language key or a marker of the application's own.
  const isOwn = /^qx[\w.-]+$/i.test(text)
  return !!text && !isOwn && localFailures.every((key) => text !== language.instant(key))
}
