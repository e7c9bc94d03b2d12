import type { CourseModule, StoredFile } from './state.ts'

/*
 * Every stored file belongs to a file area, whose path starts with a context id: of the site, or of
 * a course, module or user.
 */

export const siteContext = 1
export const contextBases = { course: 1000, module: 10000, user: 100000 }

/** The file area of a course, module or user: `areaOf('module', 21, 'mod_page', 'intro')`. */
export function areaOf(kind: keyof typeof contextBases, id: number, ...parts: string[]): string {
  return `/${contextBases[kind] + id}/${parts.join('/')}`
}

/** The file area of an activity's intro. */
export function introArea({ id, modname }: CourseModule): string {
  return areaOf('module', id, `mod_${modname}/intro`)
}

/** A file area of the site context. */
export function siteArea(...parts: string[]): string {
  return `/${siteContext}/${parts.join('/')}`
}

export function contextOf(file: StoredFile): number {
  return Number(file.area.split('/')[1])
}
