import type { Services } from '@/kernel/services'
import { WaitingStore } from '@/core/background/waiting-store'
import type { StoreSchema } from '@/core/database'
import { indexesOn } from '@/core/database/schema'
import type { StoredFiles } from '@/core/files/attachments'
import { escapeHTML } from '@/core/text/markup'
import type { NewEntry } from '../glossary'

export const qxaModGlossaryAddEntryStore = 'qxa_mod_glossary_add_entry'

/** The folder of the attachments of waiting entries, below the site's folder. */
export const filesFolder = 'offlineglossary'

export const entriesSchema: StoreSchema = {
  name: qxaModGlossaryAddEntryStore,
  keyPath: ['glossaryid', 'concept', 'timecreated'],
  indexes: [
    ...indexesOn('glossaryid', 'concept', 'userid'),
    { name: 'glossaryAndConcept', keyPath: ['glossaryid', 'concept'] },
    { name: 'glossaryAndUser', keyPath: ['glossaryid', 'userid'] },
  ],
}

export interface WaitingEntry extends NewEntry {
  courseid: number
  userid: number
  definitionformat: 'html'
  /** Milliseconds. An edit may change the concept, but not this, which identifies the entry. */
  timecreated: number
  attachments?: StoredFiles
}

/**
 * The folder of an entry's attachments, below the site's. It is in lower case because on a
 * case-insensitive disk, removing the folder of "atom" would take the files of "Atom" with it.
 */
export function getEntryFolder(
  entry: Pick<WaitingEntry, 'glossaryid' | 'concept' | 'timecreated'>,
): string {
  const name = entry.concept.replace(/\W/g, '_').slice(0, 64).toLowerCase()
  return `${filesFolder}/${entry.glossaryid}/newentry_${name}_${entry.timecreated}`
}

export class GlossaryOffline extends WaitingStore<WaitingEntry> {
  constructor(qx: Services) {
    super(qx, entriesSchema, {
      folderOf: getEntryFolder,
      textsOf: ({ definition, options }) => [definition, escapeHTML(options?.aliases)],
      filesOf: (entry) => [{ folder: getEntryFolder(entry), files: entry.attachments }],
    })
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModGlossaryOffline: GlossaryOffline
  }
}
