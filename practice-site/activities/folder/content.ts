/*
 * Seeds one folder module into the state and fills its content area with small text and PDF files.
 * The module must be added first, since the files are attached to the record that addModule
 * returns.
 */
import type { SiteState } from '../../state.ts'
import { addFiles, addModule } from '../seed.ts'

export function seedFolders(state: SiteState) {
  const module = addModule(state, {
    id: 124,
    section: 12,
    instance: 1,
    modname: 'folder',
    name: 'Worksheets',
    intro: '<p>Hand in both sheets on Wednesday.</p>',
  })
  // Slashes in a key stand for subfolders. One name has spaces, an ampersand and a hash, which a
  // URL can carry only percent-encoded.
  addFiles(state, module, 'content/2', {
    'Read me first.txt': { text: 'Do the sheets in their order.\n' },
    'Genes/Sheet 1.pdf': { pdf: ['Sheet 1', 'Write down your own letters.'] },
    'Genes/Sheet 2.pdf': { pdf: ['Sheet 2', 'Find the mistake.'] },
    'Genes/Answers/Sheets 1 & 2 #new.pdf': { pdf: ['Answers', 'No peeking.'] },
    'Data/peas.csv': { text: 'colour,count\ngreen,152\nyellow,428\n' },
  })
}
