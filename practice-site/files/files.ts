/*
 * Builds web service URLs for stored files, finds files again by address, and checks whether a
 * user may read them. URL building and lookup share one address form: area, path and name run
 * together. Reading rights follow from the context number of the file, which leads back to a
 * module or directly to a course.
 */
import { areaOf, contextBases, contextOf, siteContext } from '../areas.ts'
import { mimeType } from './mime-types.ts'
import { mayEnter, siteHomeId } from '../records.ts'
import { need, Refusal } from '../refusal.ts'
import type { PracticeSite } from '../site.ts'
import { openSource } from './sources.ts'
import type { Course, SiteState, StoredFile, User } from '../state.ts'

/**
 * No separator is added, so the path has to bring its own slashes: area "/5/user/icon", path "/"
 * and name "f1.png" give "/5/user/icon/f1.png".
 */
function addressOf({ area, path, name }: StoredFile): string {
  return area + path + name
}

/** A file's web service URL, without the token. */
export function fileUrl(site: PracticeSite, file: StoredFile, query = ''): string {
  // Encodes segment by segment, so that the slashes stay slashes while "a b#.pdf" becomes
  // "a%20b%23.pdf".
  const address = addressOf(file).split('/').map(encodeURIComponent).join('/')
  return `${site.url}/webservice/pluginfile.php${address}${query}`
}

export function filesIn(state: SiteState, area: string): StoredFile[] {
  // The slash in the prefix keeps an area that ends in "/2" from also matching one that ends in
  // "/20".
  return state.files.filter((file) => file.area === area || file.area.startsWith(`${area}/`))
}

/** The file at an address, whatever revision the address names. */
export function findFile(state: SiteState, address: string): StoredFile {
  // Both sides are brought to revision 0 before comparing, so "/content/7/" finds a file stored
  // under "/content/1/". If two files differ in nothing but the revision, the first in the list
  // wins.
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
  // Has to come before the sign-in check, because these files are also served to visitors without
  // a user.
  if (context === siteContext || course?.id === siteHomeId) return
  if (!user) throw new Refusal('requireloginerror', 'Please sign in to see this file.')
  const isForEverybody = /^\/\d+\/(user\/icon|course\/overviewfiles)/.test(file.area)
  // Icons and course overview files are open to whoever is signed in; other files in a user
  // context belong to that user.
  if (isForEverybody || context === contextBases.user + user.id) return
  // A context that leads to no course ends in the refusal too.
  if (!course || !mayEnter(course, user.id)) {
    throw new Refusal('nopermissions', 'This file is not for you.')
  }
}

function courseOf({ courses, modules }: SiteState, context: number): Course | undefined {
  // A context is a base plus an id, so subtracting the base gives the id back. Modules are tried
  // first; without a match the number is read as a course context.
  const module = modules.find(({ id }) => id === context - contextBases.module)
  const courseid = module?.course ?? context - contextBases.course
  return courses.find(({ id }) => id === courseid)
}

export function pictureOf(site: PracticeSite, { id }: User): string {
  const [picture] = filesIn(site.state, areaOf('user', id, 'user/icon'))
  return picture ? fileUrl(site, picture) : `${site.url}/theme/image.php/kelvra/core/1/u/f1`
}

/** A file as functions list it. */
export function describeFile(site: PracticeSite, file: StoredFile, query?: string) {
  // The size is not stored with the file but read from its opened source, so the first listing of
  // a packed folder builds the zip.
  return {
    filename: file.name,
    filepath: file.path,
    filesize: openSource(file.source).size,
    fileurl: fileUrl(site, file, query),
    timemodified: file.timemodified,
    mimetype: mimeType(file.name),
  }
}
