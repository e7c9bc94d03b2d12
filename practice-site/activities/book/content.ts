/*
 * Seeds one book with three chapters and their pictures. The table of contents is stored with the
 * module as JSON, and the chapters are added as files whose paths it refers to.
 */
import type { SiteState } from '../../state.ts'
import { addFiles, addModule, tocEntry } from '../seed.ts'

const chapter = (title: string, paragraphs: string[]) => ({
  text: `<h3>${title}</h3>${paragraphs.map((text) => `<p>${text}</p>`).join('')}`,
})

export function seedBooks(state: SiteState) {
  // The paths must be the same as the keys given to addFiles below, and the chapter number must
  // come right before "/index.html", since mod_book_view_book reads the ids from there.
  const structure = JSON.stringify([
    tocEntry('What a cell is', '1/index.html', 0, [
      tocEntry('How small is small?', '2/index.html', 1),
    ]),
    tocEntry('Inside the cell', '3/index.html'),
  ])
  const module = addModule(state, {
    id: 111,
    section: 11,
    instance: 1,
    modname: 'book',
    name: 'The living cell',
    structure,
    completion: 'manual',
  })
  // Pictures lie relative to the chapter that shows them: "images/microscope.png" in chapter 3
  // needs the key "3/images/microscope.png".
  addFiles(state, module, 'chapter', {
    '1/index.html': chapter('What a cell is', cellText),
    '1/cells.jpg': { asset: 'cells.jpg' },
    '2/index.html': chapter('How small is small?', sizeText),
    '3/index.html': chapter('Inside the cell', insideText),
    '3/images/microscope.png': { asset: 'microscope.png' },
  })
}

/**
 * The texts may stand below seedBooks only because it runs after the module has loaded; a call
 * during loading would throw.
 */
const cellText = [
  'A cell is the smallest thing that is alive. Some living things are a single cell all their ' +
    'life; you are about thirty-seven million million of them.',
  '<img src="cells.jpg" alt="Onion cells under the microscope">',
  'The word comes from the little rooms of monks: that is what a slice of cork looked like to the ' +
    'first man who put one under a lens.',
]

const sizeText = [
  'Put a thousand cells in a row and you have the width of your thumb. An egg is a single cell, ' +
    'though, and you can hold it in your hand.',
]

const insideText = [
  'A membrane holds everything together and decides who comes in. The nucleus keeps the ' +
    'instructions. Small power stations burn sugar, and in plants green ones catch light.',
  '<img src="images/microscope.png" alt="The microscope that you will use">',
]
