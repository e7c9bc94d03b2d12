/*
 * Looks up entries in the practice site's own state, not through the app, so that tests can check
 * what really arrived.
 */
import { practiceSite } from '@/testing/practice-site'

export const moduleId = 114
export const add = 'mod_glossary_add_entry'

/** The site's entries with this concept, with their files' names. */
export async function entriesOnSite(concept: string) {
  const { glossaryEntries, files } = await practiceSite.state()
  // The id ends the area, so entry 1 does not get the files of entry 11.
  const namesOf = (id: number) =>
    files.filter(({ area }) => area.endsWith(`glossary/attachment/${id}`)).map(({ name }) => name)
  return glossaryEntries
    .filter((entry) => entry.concept === concept)
    .map((entry) => ({ ...entry, files: namesOf(entry.id).sort() }))
}
