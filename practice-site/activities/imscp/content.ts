/*
 * Seeds one content package, a reader of four pages in two chapters. The table of contents goes
 * onto the module as a JSON string, and the pages are added as files of the same module. The two
 * are tied together by path alone. The page texts are constants below the function, so it must not
 * be called before this module has finished loading.
 */
import type { SiteState } from '../../state.ts'
import { addFiles, addModule, pageStyle, tocEntry, webPage } from '../seed.ts'

export function seedPackages(state: SiteState) {
  // Chapters have an empty path and only group the pages under them.
  const structure = JSON.stringify([
    tocEntry('Life in the pond', '', 0, [
      tocEntry('Food webs', 'web.html', 1),
      tocEntry('Who eats whom', 'eaters.html', 1),
    ]),
    tocEntry('What keeps it going', '', 0, [
      tocEntry('Energy', 'energy.html', 1),
      tocEntry('The 10% rule', 'part #2/10% rule.html', 1),
    ]),
  ])
  const module = addModule(state, {
    id: 137,
    section: 13,
    instance: 1,
    modname: 'imscp',
    name: 'Ecology reader',
    intro: '<p>Four short texts for the evenings of the field trip.</p>',
    structure,
  })
  // The names must equal the paths in the structure, special characters included. The page in a
  // subfolder passes '../'.
  addFiles(state, module, 'content/1', {
    'web.html': webPage('Food webs', web),
    'eaters.html': webPage('Who eats whom', eaters),
    'energy.html': webPage('Energy', energy),
    'part #2/10% rule.html': webPage('The 10% rule', rule, '../'),
    'images/pond.jpg': { asset: 'pond.jpg' },
    'style.css': pageStyle,
    'imsmanifest.xml': { text: '<manifest/>' },
  })
}

const web = `
<p>Nobody lives alone. Every animal in the pond eats something, and is eaten by something else.</p>
<img src="images/pond.jpg" alt="The pond behind the school">
<p>Next, work out <a href="eaters.html">who eats whom</a>.</p>`

const eaters = `
<p>Draw the arrows from the eaten to the eater: algae, water fleas, tadpoles, dragonfly larvae, the heron.</p>`

const energy = `
<p>It all begins with light. Algae and pondweed store it as sugar, and everybody else lives on that.</p>`

const rule = `
<p>Of the energy in a meal, about a tenth becomes the eater. That is why one pond feeds millions of water
fleas, but only one heron.</p>`
