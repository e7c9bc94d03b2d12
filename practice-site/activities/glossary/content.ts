/*
 * Defines the glossary records and seeds one glossary with its entries. The word list is turned
 * into entries in order: position gives the id and the creation day, and optional extras add
 * aliases, files, a pending state or a revision.
 */
import { day } from '../../content/dates.ts'
import type { SiteState } from '../../state.ts'
import { addFiles, addModule } from '../seed.ts'
import { cellCategories, cellWords } from './samples.ts'

export interface Glossary {
  /** The module's `instance`. */
  id: number
  browsemodes: string[]
  displayformat: string
  allowduplicatedentries: boolean
  usedynalink: boolean
  canaddentry: boolean
  categories: { id: number; name: string }[]
}

export interface GlossaryEntry {
  id: number
  glossaryid: number
  userid: number
  concept: string
  definition: string
  aliases: string[]
  /**
   * Ids from the glossary's own categories.
   */
  categories: number[]
  /** Until then only its author and the teachers see it. */
  approved: boolean
  timecreated: number
  timemodified: number
}

declare module '../../state.ts' {
  interface ActivityRecords {
    glossaries: Glossary[]
    glossaryEntries: GlossaryEntry[]
  }
}

export function seedGlossaries(state: SiteState) {
  const module = addModule(state, {
    id: 114,
    section: 11,
    instance: 1,
    modname: 'glossary',
    name: 'Words of the cell',
    intro: '<p>Every new word gets its own entry.</p>',
  })
  state.glossaries = [
    {
      id: module.instance,
      browsemodes: ['letter', 'cat', 'date', 'author'],
      displayformat: 'fullwithauthor',
      allowduplicatedentries: false,
      usedynalink: true,
      canaddentry: true,
      categories: cellCategories,
    },
  ]
  // Most extras are optional, and a word without a fifth element gets an empty object, so the
  // lookups below need no check.
  state.glossaryEntries = cellWords.map(([concept, userid, categories, text, more = {}], index) => {
    const id = index + 1
    // One word per day, ten hours into it: the last falls on day(-1), the first as many days back
    // as there are words. Revisions are set to hour 16 of day(-1), so even the last word is never
    // modified before it was created.
    const timecreated = day(index - cellWords.length) + 10 * 3600
    addFiles(state, module, `entry/${id}`, more.pictures ?? {})
    addFiles(state, module, `attachment/${id}`, more.files ?? {})
    return {
      id,
      glossaryid: module.instance,
      userid,
      concept,
      definition: `<p>${text.replaceAll('\n', '</p><p>')}</p>`,
      aliases: more.aliases ?? [],
      categories,
      approved: !more.isPending,
      timecreated,
      timemodified: more.wasRevised ? day(-1) + 16 * 3600 : timecreated,
    }
  })
}
