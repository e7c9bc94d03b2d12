import { areaOf } from '../areas.ts'
import { day } from '../content/dates.ts'
import { need } from '../refusal.ts'
import type { CourseModule, FileSource, SiteState, StoredFile } from '../state.ts'

type NewModule = Omit<CourseModule, 'course' | 'instance'> & { instance?: number }

/** Puts a module into the course that has its section. Without an `instance` it gets one unlike its id. */
export function addModule(state: SiteState, details: NewModule): CourseModule {
  const { id, section } = details
  if (state.modules.some((module) => module.id === id)) throw new Error(`Module ${id} is taken.`)
  const course = state.courses.find(({ sections }) => sections.some(({ id }) => id === section))
  const module = { course: need(course, `section ${section}`).id, instance: id + 5000, ...details }
  state.modules.push(module)
  return module
}

/** Stores files by their paths in an area of a module: `addFiles(state, module, 'intro', { 'a/b.png': … })`. */
export function addFiles(
  state: SiteState,
  { id, modname }: CourseModule,
  fileArea: string,
  files: Record<string, FileSource>,
) {
  const area = areaOf('module', id, `mod_${modname}`, fileArea)
  return Object.entries(files).map(([place, source]) => {
    const name = place.slice(place.lastIndexOf('/') + 1)
    const path = `/${place.slice(0, -name.length)}`
    const file: StoredFile = { area, path, name, source, timemodified: day(-30) }
    state.files.push(file)
    return file
  })
}

/** The same server under another name, which makes it somebody else's site. */
export function foreignUrl(siteUrl: string): string {
  const address = new URL(`${siteUrl}/elsewhere`)
  address.hostname = address.hostname === 'localhost' ? '127.0.0.1' : 'localhost'
  return address.href
}

/** An element of a module's `structure`. A heading has an empty `href`. */
export function tocEntry(title: string, href: string, level = 0, subitems: object[] = []) {
  return { title, href, level, subitems }
}

/** A whole HTML document, styled by a "style.css" in the folder `top`. */
export function webPage(title: string, body: string, top = ''): FileSource {
  const head = `<meta charset="utf-8"><title>${title}</title><link rel="stylesheet" href="${top}style.css">`
  return { text: `<!doctype html><html lang="en">${head}<h1>${title}</h1>${body}` }
}

export const pageStyle: FileSource = {
  text: 'body { max-width: 40rem; margin: auto; padding: 1rem; font: 18px/1.6 system-ui } img { max-width: 100% }',
}
