/*
 * Seeds three wikis: one shared by the class, one with pages for each team and one with a notebook
 * for each user. A subwiki belongs to a wiki and is told apart by its group and user, where 0
 * means none. Ids follow from the order of the calls, so a subwiki added in between changes the
 * ids of those after it and of their pages.
 */
import { day } from '../../content/dates.ts'
import type { CourseModule, SiteState } from '../../state.ts'
import { addFiles, addModule } from '../seed.ts'

export interface Wiki {
  /** The module's `instance`. */
  id: number
  firstpagetitle: string
  /** Whether each user has a subwiki of their own. */
  isIndividual: boolean
}

export interface Subwiki {
  id: number
  wikiid: number
  groupid: number
  userid: number
  /**
   * Empty for a subwiki that is only made up for display.
   */
  pages: Page[]
}

export interface Page {
  id: number
  /**
   * Links name the page by this title, so a new title needs its links changed too.
   */
  title: string
  /** HTML in which `[[Title]]` links to a page and each h3 begins a section. */
  content: string
  version: number
  timemodified: number
  lock?: { userid: number; until: number }
}

/**
 * Merges both lists into the shared type, so that `state.wikis` and `state.subwikis` are typed.
 */
declare module '../../state.ts' {
  interface ActivityRecords {
    wikis: Wiki[]
    subwikis: Subwiki[]
  }
}

/**
 * The keys are the titles. "Dragonflies" and "Café menu" are linked but have no page, and no other
 * page links to "Water boatmen". The images are looked up among the attachments of the subwiki.
 */
const diary = {
  'Our pond':
    '<p><img src="@@PLUGINFILE@@/pond.jpg" alt="The pond behind the school" width="760"></p>' +
    '<p>What we see at the pond, week by week. Begin with the [[Frogs]] or the [[Water samples]].</p>' +
    '<h3>This week</h3><p>The water is 11 °C and clear. The first tadpoles have hatched.</p>' +
    '<h3>Still to write</h3><p>Nobody has described the [[Dragonflies]] yet, or the [[Café menu]] for our open day.</p>',
  Frogs:
    '<p>We counted 14 clumps of spawn on the sunny bank. The tadpoles graze on [[Algae]].</p>' +
    '<p><img src="@@PLUGINFILE@@/frog-year.svg" alt="A year in the life of a frog" width="480"></p>',
  Algae: '<p>Green threads of <i>Spirogyra</i> cover the shallow end. Back to [[Our pond]].</p>',
  'Water samples':
    '<table><tr><th>Week</th><th>Temperature</th><th>pH</th></tr>' +
    '<tr><td>1</td><td>7 °C</td><td>7.2</td></tr><tr><td>2</td><td>9 °C</td><td>7.4</td></tr>' +
    '<tr><td>3</td><td>11 °C</td><td>7.9</td></tr></table>',
  'Water boatmen': '<p>They row with their hind legs and carry a bubble of air.</p>',
}

type Details = Pick<CourseModule, 'id' | 'instance' | 'name'> & Partial<CourseModule>

export function seedWikis(state: SiteState) {
  // Both lists must exist before the helpers push to them, and the ids of subwikis are counted
  // from the length.
  state.wikis = []
  state.subwikis = []

  // `details` comes after the defaults, so a wiki can be put into another section.
  function addWiki(details: Details, firstpagetitle: string, isIndividual = false) {
    const module = addModule(state, { modname: 'wiki', section: 13, ...details })
    state.wikis.push({ id: module.instance, firstpagetitle, isIndividual })
    return module
  }

  /** The pages of subwiki 2 are 21, 22 and so on. */
  function addSubwiki(
    { instance }: CourseModule,
    { groupid = 0, userid = 0 },
    contents: Record<string, string>,
  ) {
    // The third page of subwiki 1 is 13. Ten pages fit: an eleventh would get 21, the id of the
    // first page of subwiki 2. Each further page is also a day older than the one before.
    const id = state.subwikis.length + 1
    const pages = Object.entries(contents).map(([title, content], index) => ({
      id: id * 10 + index + 1,
      title,
      content,
      version: 1,
      timemodified: day(-2 - index),
    }))
    state.subwikis.push({ id, wikiid: instance, groupid, userid, pages })
    return id
  }

  const intro = '<p>The diary of the whole class. Add what you see, and correct what is wrong.</p>'
  const pond = addWiki({ id: 133, instance: 1, name: 'Pond diary', indent: 1, intro }, 'Our pond')
  // The subwiki is created while the name of the area is put together, because that name needs its
  // id, here "attachments/1".
  addFiles(state, pond, `attachments/${addSubwiki(pond, {}, diary)}`, {
    'pond.jpg': { asset: 'pond.jpg' },
    'frog-year.svg': { asset: 'frog-year.svg' },
  })

  const reports = addWiki({ id: 261, instance: 2, name: 'Team reports', groupmode: 2 }, 'Report')
  const report = (question: string) => ({
    Report: `<h3>Our question</h3><p>${question}</p><h3>Next steps</h3><p>Write down the [[Method]].</p>`,
  })
  // These become subwikis 2 and 3, with pages 21 and 31. Nothing is stored for group 0, so whoever
  // may see it finds it empty.
  addSubwiki(reports, { groupid: 1 }, report('Do tadpoles prefer the warm end of the pond?'))
  addSubwiki(reports, { groupid: 2 }, report('Which flowers do bumblebees visit first?'))

  const notebook: Details = { id: 262, instance: 3, name: 'Laboratory notebook', groupmode: 1 }
  // `addWiki` runs first, as an argument. Only user 5 in group 1 gets a stored notebook, subwiki
  // 4; for others an empty one is made up when the subwikis are listed.
  addSubwiki(
    addWiki(notebook, 'My notes', true),
    { groupid: 1, userid: 5 },
    { 'My notes': '<p>Iodine makes the nuclei of onion cells stand out.</p>' },
  )
}
