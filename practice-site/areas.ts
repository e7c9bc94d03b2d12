import type { CourseModule, StoredFile } from './state.ts'

/*
 * Every stored file lies in an area. Its name begins with the number of a context: of the site as a
 * whole, or of one of its things.
 */

export const siteContext = 1
export const contextBases = { course: 1000, module: 10000, user: 100000 }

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
