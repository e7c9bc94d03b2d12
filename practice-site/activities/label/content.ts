import type { SiteState } from '../../state.ts'
import { addFiles, addModule, foreignUrl } from '../seed.ts'

export function seedLabels(state: SiteState, siteUrl: string) {
  const label = { modname: 'label', showsIntro: true }
  const first = addModule(state, {
    ...label,
    id: 102,
    section: 10,
    instance: 1,
    name: 'Welcome',
    intro: welcome,
  })
  addFiles(state, first, 'intro', { 'pond.jpg': { asset: 'pond.jpg' } })

  // This intro is built by a function because one picture comes from an address that depends on
  // siteUrl. That picture, leaf.jpg, therefore isn't among the files below.
  const second = addModule(state, {
    ...label,
    id: 116,
    section: 11,
    instance: 2,
    name: 'In the pond water',
    intro: pondWater(foreignUrl(siteUrl)),
  })
  // Names stand here unencoded, whereas the HTML links to Taking%20samples.pdf.
  addFiles(state, second, 'intro', {
    'pond.jpg': { asset: 'pond.jpg' },
    'paramecium.webm': { asset: 'paramecium.webm' },
    'paramecium.vtt': { asset: 'paramecium.vtt' },
    'Taking samples.pdf': { pdf: ['Taking samples', 'A jar, a label, a lid.'] },
  })
}

const welcome =
  '<p><span lang="en" class="multilang">Welcome to biology!</span>' +
  '<span lang="de" class="multilang">Willkommen in der Biologie!</span></p>' +
  '<p><img src="@@PLUGINFILE@@/pond.jpg" alt="The pond behind the school" width="700"></p>'

/** A label with every kind of embedded content. */
const pondWater = (elsewhere: string) => `
<h4>In the pond water</h4>
<p><video controls width="640" poster="@@PLUGINFILE@@/pond.jpg">
  <source src="@@PLUGINFILE@@/paramecium.webm" type="video/webm">
  <track src="@@PLUGINFILE@@/paramecium.vtt" kind="subtitles" srclang="en" label="English" default>
</video></p>
<p>How to take a sample: <a href="@@PLUGINFILE@@/Taking%20samples.pdf">Taking samples (PDF)</a>.
Questions go to the <a href="/mod/forum/view.php?id=131">field notes</a>.</p>
<p><img src="${elsewhere}/leaf.jpg" alt="A leaf, shown by another site" width="320"></p>`
