/*
 * Builds the first sample database, a table of species with 24 short finds and three fuller
 * entries after them. The finds are written as compact lines that `toEntry` unfolds, deriving
 * author, day, evidence and certainty from the position or the kind. The later entries borrow its
 * values and override some, adding photos, a file, comments and one entry that awaits approval.
 * Entries have to run from the oldest to the newest, so the days of both parts must fit together.
 */
import { dateOf, formOf, options, picture, type Sample, type SampleEntry } from './sample.ts'

/**
 * Names double as placeholders in the templates and as keys of the entries' values. `toEntry` even
 * uses four of them as variable names, so renaming a field only here would leave its values out of
 * the seed without an error.
 */
const fields: Sample['fields'] = [
  { name: 'Species', type: 'text', required: true },
  {
    name: 'Kind',
    type: 'menu',
    param1: options('Amphibian', 'Bird', 'Insect', 'Mollusc', 'Plant'),
  },
  { name: 'Count', type: 'number' },
  { name: 'Date', type: 'date' },
  { name: 'Habitat', type: 'multimenu', param1: options('Open water', 'Reeds', 'Bank', 'Meadow') },
  { name: 'Evidence', type: 'checkbox', param1: options('Seen', 'Heard', 'Caught') },
  { name: 'Certainty', type: 'radiobutton', param1: options('Certain', 'Likely', 'A guess') },
  { name: 'Place', type: 'latlong' },
  { name: 'Photo', type: 'picture', param1: '320', param3: '5242880' },
  { name: 'Notes', type: 'textarea' },
  { name: 'Field sheet', type: 'file', param3: '1048576' },
  { name: 'Read more', type: 'url' },
]

/**
 * Opens a table that `listtemplatefooter` closes, with the rows in between. Its four headings must
 * match the four cells of `listtemplate`.
 */
const listtemplateheader = `<table class="finds">
<thead><tr><th>Species</th><th>Found</th><th>Notes</th><th>Recorded by</th></tr></thead><tbody>`

/**
 * One row for each entry. The order of the cells matters beyond the headings, because the style
 * sheet picks them by position for narrow screens.
 */
const listtemplate = `<tr>
<td><div class="photo">[[Photo]]</div><a href="##moreurl##"><b>[[Species]]</b></a>
  <div class="quiet">[[Kind]]</div><div class="quiet">[[Certainty]]</div></td>
<td>[[Date]]<div>Count: [[Count]]</div><div class="quiet">[[Habitat]]</div><div class="quiet">[[Place]]</div></td>
<td><div class="quiet">[[Evidence]]</div>[[Notes]] [[Field sheet]] [[Read more]]</td>
<td><div>##user##<div class="quiet">##approvalstatus##</div></div>
  <div class="actions">##more####edit####delete####approve####disapprove####export##</div></td>
</tr>`

/**
 * Species and Photo are left out because the single view sets them above the table. The other 10
 * of the 12 fields each get a row, and a new field joins them without further work.
 */
const factRows = fields
  .filter(({ name }) => !['Species', 'Photo'].includes(name))
  .map(({ name }) => `<tr><th scope="row">${name}</th><td>[[${name}]]</td></tr>`)

/**
 * The last two rows describe the entry itself and not a field, so they are written out by hand.
 * ##more## is missing from the actions, as this is already the full view.
 */
const singletemplate = `<h2>[[Species]]</h2>
<p>[[Photo]]</p>
<table class="facts">${factRows.join('\n')}
<tr><th scope="row">Recorded by</th><td>##user##<div class="quiet">##timeadded##</div></td></tr>
<tr><th scope="row">Status</th><td>##approvalstatus##</td></tr></table>
<div class="actions">##edit####delete####approve####disapprove##</div>`

/**
 * On a phone, cells one and two share a line, and the third and fourth take a full line each. The
 * selector with `nth-child(n)` matches every cell; it is written that way to outrank the rule that
 * sets a minimum width of 11em, which would otherwise still hold.
 */
const csstemplate = `table { display: table; width: 100% }
th, td { border-width: 0 0 1px; padding: 10px 12px 10px 0 }
.facts th { width: 7em }
.finds td:nth-child(-n + 2) { min-width: 11em }
.quiet { color: #55606e; font-size: 0.9em }
.photo img { width: 72px; border-radius: 6px }
.actions { white-space: nowrap }
/* On a phone, two cells a line. */
@media (max-width: 640px) {
  .finds thead { display: none }
  .finds tr { display: grid; grid-template-columns: 1fr 1fr; padding: 10px 0; border-bottom: 1px solid #dde2e8 }
  .finds tr td:nth-child(n) { min-width: 0; border: 0; padding: 2px 8px 2px 0 }
  .finds td:nth-child(n + 3) { grid-column: span 2 }
  .finds td:last-child { display: flex; align-items: center; justify-content: space-between }
}`

/**
 * Each line holds species, kind, count and habitat, split at the bars, so no part may contain a
 * bar itself. Kind and habitat must be among the options of their fields, with several habitats
 * joined by ##. Up to 28 lines fit: a 29th would fall two days ago, later than the first entry of
 * `latest`.
 */
const finds = [
  'Common reed|Plant|200|Reeds',
  'Great pond snail|Mollusc|14|Open water',
  'Mallard|Bird|6|Open water##Bank',
  'Meadow buttercup|Plant|80|Meadow',
  'Pond skater|Insect|25|Open water',
  'Seven-spot ladybird|Insect|3|Meadow',
  'Yellow iris|Plant|12|Bank',
  'Skylark|Bird|1|Meadow',
  'Water boatman|Insect|9|Open water',
  'Red clover|Plant|60|Meadow',
  'Moorhen|Bird|2|Reeds',
  'Field grasshopper|Insect|17|Meadow',
  'Ramshorn snail|Mollusc|8|Reeds',
  'Oxeye daisy|Plant|45|Meadow',
  'Smooth newt|Amphibian|2|Open water##Reeds',
  'Common toad|Amphibian|1|Bank##Meadow',
  'Duckweed|Plant|500|Open water',
  'Buff-tailed bumblebee|Insect|5|Meadow',
  'Reed warbler|Bird|1|Reeds',
  'Grove snail|Mollusc|4|Meadow',
  'Whirligig beetle|Insect|30|Open water',
  'Goldfinch|Bird|7|Meadow',
  'Water mint|Plant|20|Bank',
  'Meadow brown|Insect|4|Meadow',
]

/** By turns from the pond team and from the meadow team. */
function toEntry(find: string, index: number): SampleEntry {
  const [Species, Kind, Count, Habitat] = find.split('|')
  // Two finds a day: the first two lines are 16 days old, and the last two, at index 22 and 23,
  // are 5 days old.
  const daysAgo = 16 - Math.floor(index / 2)
  // Kinds without a key here fall back to Seen, so a mallard is seen and heard, a snail caught,
  // and a plant just seen.
  const Evidence = { Bird: 'Seen##Heard', Mollusc: 'Caught' }[Kind] ?? 'Seen'
  // Every fifth find, starting with the meadow buttercup at index 3, is less than certain, which
  // gives the list some variety.
  const Certainty = index % 5 === 3 ? 'Likely' : 'Certain'
  return {
    userid: [5, 6, 7, 8][index % 4],
    daysAgo,
    values: { Species, Kind, Count, Habitat, Evidence, Certainty, Date: dateOf(-daysAgo) },
  }
}

/**
 * Only the values of `toEntry` are used, so the index 0 passed to it affects just the date and the
 * certainty. It would date the find 16 days back, which is why `Date` must be set again after the
 * spread. The entry with `approved: false` is visible to its author and to teachers, and hidden
 * from other students.
 */
const latest = (): SampleEntry[] => [
  {
    userid: 6,
    daysAgo: 3,
    values: {
      ...toEntry('English oak|Plant|1|Meadow', 0).values,
      Date: dateOf(-3),
      Photo: picture('leaf.jpg', 'A leaf against the light'),
      Notes: '<p>The old one by the gate.</p>',
    },
  },
  {
    userid: 3,
    daysAgo: 2,
    values: {
      ...toEntry('Common frog|Amphibian|3|Reeds##Bank', 0).values,
      Date: dateOf(-2),
      Evidence: 'Seen##Heard',
      Place: ['51.4769', '0'],
      Photo: picture('frog-adult.svg', 'A frog on the bank'),
      Notes:
        '<p>Two sat under the jetty, one jumped. All had a <b>dark patch</b> behind the eye.</p>',
      'Field sheet': ['frogs.pdf', '', { pdf: ['Frog count', 'Jetty: 2. North bank: 1.'] }],
      'Read more': 'https://wildlife.example/common-frog',
    },
    comments: [
      [4, 'The patch behind the eye settles it. Well spotted.'],
      [5, 'They were there again on Monday.'],
    ],
  },
  {
    userid: 3,
    daysAgo: 1,
    approved: false,
    values: {
      ...toEntry('Toad tadpole|Amphibian|40|Open water', 0).values,
      Date: dateOf(-1),
      Certainty: 'A guess',
      Photo: picture('frog-tadpole.svg', 'A tadpole from the side'),
      Notes: '<p>Darker than the others, and they keep together.</p>',
    },
  },
]

/** In a table: two pages of entries, with groups, approval and comments. */
export const species = (): Sample => ({
  module: {
    id: 132,
    instance: 1,
    section: 13,
    name: 'Species we found',
    groupmode: 2,
    intro:
      '<p>One entry for each species and day. If you are not sure, say so and add a photo.</p>',
  },
  requiredentries: 3,
  settings: {
    timeavailablefrom: 0,
    timeavailableto: 0,
    comments: true,
    approval: true,
    manageapproved: false,
    listtemplateheader,
    listtemplate,
    listtemplatefooter: '</tbody></table>',
    singletemplate,
    addtemplate: formOf(fields.map(({ name }) => name)),
    asearchtemplate: `${formOf(['Species', 'Kind', 'Habitat', 'Evidence', 'Date'], false)}
<b>Recorded by</b><p>##firstname##</p><p>##lastname##</p>`,
    csstemplate,
  },
  fields,
  entries: [...finds.map(toEntry), ...latest()],
})
