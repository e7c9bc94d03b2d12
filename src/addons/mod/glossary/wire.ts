import type { SiteFile } from '../../../core/sites/wire.ts'

export interface GlossaryRecord {
  id: number
  coursemodule: number
  name: string
  intro?: string
  introfiles?: SiteFile[]
  /** Of these we know "letter", "cat", "date" and "author". */
  browsemodes?: string[]
  canaddentry?: number | boolean
  allowduplicatedentries?: number | boolean
  /** Whether the site can link concepts automatically. */
  usedynalink?: number | boolean
  displayformat: string
}

export interface Entry {
  id: number
  glossaryid: number
  /** Plain text. */
  concept: string
  /** HTML. */
  definition: string
  userid: number
  userfullname: string
  userpictureurl?: string
  /** Only in the list by category, which has an entry once for each of its categories. */
  categoryname?: string
  /** Both times are in seconds. Some sites only tell the second. */
  timecreated?: number
  timemodified: number
  approved: number | boolean
  attachment: boolean
  attachments?: SiteFile[]
}

export interface EntryPage {
  /** The number of entries in the whole list. */
  count: number
  entries: Entry[]
}

export interface Category {
  id: number
  name: string
}

/** The flags are 1 or 0. */
export interface EntryOptions {
  aliases: string
  /** Ids, separated by commas. */
  categories: string
  usedynalink?: number
  casesensitive?: number
  fullmatch?: number
}

declare module '../../../core/sites/wire.ts' {
  interface Answers {
    mod_glossary_get_glossaries_by_courses: { glossaries: GlossaryRecord[] }
    mod_glossary_get_entries_by_letter: EntryPage
    mod_glossary_get_entries_by_category: EntryPage
    mod_glossary_get_entries_by_date: EntryPage
    mod_glossary_get_entries_by_author: EntryPage
    mod_glossary_get_entries_by_search: EntryPage
    mod_glossary_get_categories: { count: number; categories: Category[] }
    mod_glossary_get_entry_by_id: { entry: Entry }
    mod_glossary_add_entry: { entryid?: number }
    mod_glossary_view_glossary: { status: boolean }
    mod_glossary_view_entry: { status: boolean }
  }
}
