import { need, Refusal } from './refusal.ts'
import type { PracticeSite } from './site.ts'
import { openSource } from './sources.ts'
import type { Course, CourseModule, SiteState, StoredFile, User } from './state.ts'

/** Stands in stored texts for the address of the text's own files. */
export const filePlace = '@@PLUGINFILE@@'

/** The course that is the site's start page. */
export const siteHomeId = 1

const siteContext = 1
const contextBases = { course: 1000, module: 10000, user: 100000 }

/** Where the files of a thing lie: `areaOf('module', 21, 'mod_page', 'intro')`. */
export function areaOf(kind: keyof typeof contextBases, id: number, ...parts: string[]): string {
  return `/${contextBases[kind] + id}/${parts.join('/')}`
}

/** Where the files of an activity's intro lie. */
export function introArea({ id, modname }: CourseModule): string {
  return areaOf('module', id, `mod_${modname}/intro`)
}

/** Where files lie that belong to the site as a whole. */
export function siteArea(...parts: string[]): string {
  return `/${siteContext}/${parts.join('/')}`
}

export function contextOf(file: StoredFile): number {
  return Number(file.area.split('/')[1])
}

export function addressOf({ area, path, name }: StoredFile): string {
  return area + path + name
}

/** The address at which the application gets a file, once it has put its token in. */
export function fileUrl(site: PracticeSite, file: StoredFile, query = ''): string {
  const address = addressOf(file).split('/').map(encodeURIComponent).join('/')
  return `${site.url}/webservice/pluginfile.php${address}${query}`
}

export function filesIn(state: SiteState, area: string): StoredFile[] {
  return state.files.filter((file) => file.area === area || file.area.startsWith(`${area}/`))
}

/** The file at an address, whatever revision the address names. */
export function findFile(state: SiteState, address: string): StoredFile {
  const wanted = withoutRevision(address)
  const file = state.files.find((file) => withoutRevision(addressOf(file)) === wanted)
  return need(file, address)
}

function withoutRevision(address: string): string {
  return address.replace(/\/content\/\d+\//, '/content/0/')
}

/** Refuses files that are somebody else's or belong to a course that the user may not see. */
export function checkMayRead({ state }: PracticeSite, file: StoredFile, user: User | undefined) {
  const context = contextOf(file)
  const course = courseOf(state, context)
  if (context === siteContext || course?.id === siteHomeId) return
  if (!user) throw new Refusal('requireloginerror', 'Please sign in to see this file.')
  const isForEverybody = /^\/\d+\/(user\/icon|course\/overviewfiles)/.test(file.area)
  if (isForEverybody || context === contextBases.user + user.id) return
  if (!course || !mayEnter(course, user)) {
    throw new Refusal('nopermissions', 'This file is not for you.')
  }
}

export function mayEnter({ id, members, guestAccess }: Course, user: User): boolean {
  return id === siteHomeId || !!guestAccess || members.some(({ userid }) => userid === user.id)
}

function courseOf({ courses, modules }: SiteState, context: number): Course | undefined {
  const module = modules.find(({ id }) => id === context - contextBases.module)
  const courseid = module?.course ?? context - contextBases.course
  return courses.find(({ id }) => id === courseid)
}

/** A file as functions list it. */
export function describeFile(site: PracticeSite, file: StoredFile, query?: string) {
  return {
    filename: file.name,
    filepath: file.path,
    filesize: openSource(file.source).size,
    fileurl: fileUrl(site, file, query),
    timemodified: file.timemodified,
    mimetype: mimeType(file.name),
  }
}

const mimeTypes: Record<string, string> = {
  css: 'text/css',
  csv: 'text/csv',
  docx: 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  gif: 'image/gif',
  html: 'text/html',
  jpg: 'image/jpeg',
  js: 'text/javascript',
  json: 'application/json',
  mp3: 'audio/mpeg',
  mp4: 'video/mp4',
  pdf: 'application/pdf',
  png: 'image/png',
  svg: 'image/svg+xml',
  txt: 'text/plain',
  vtt: 'text/vtt',
  webm: 'video/webm',
  xml: 'application/xml',
  zip: 'application/zip',
}

export function mimeType(name: string): string {
  return mimeTypes[name.split('.').at(-1)?.toLowerCase() ?? ''] ?? 'application/octet-stream'
}
