/*
 * Builds the second sample database, a handful of places shown as cards. Field names hold it
 * together: the templates place a field by writing its name in double brackets, and the entries
 * key their values by the same name. The forms for adding and searching are generated from the
 * list of fields, but the card and the entries spell names out, so a renamed field has to be
 * changed there too. The sample is made by a function, so its dates are worked out anew on each
 * call.
 */
import { dateOf, formOf, options, picture, type Sample } from './sample.ts'

/**
 * The order here is also the order of the rows in both forms. Entries must use the lines of
 * `param1` word for word, with several picks joined by ##, as in Spring##Summer. `Position` takes
 * two strings, and a file or picture takes its name, a second string and its source.
 */
const fields: Sample['fields'] = [
  { name: 'Name', type: 'text', required: true },
  { name: 'Picture', type: 'picture', param3: '5242880' },
  { name: 'Description', type: 'textarea', required: true },
  { name: 'Landscape', type: 'menu', param1: options('Water', 'Woodland', 'Garden') },
  { name: 'Ground', type: 'radiobutton', param1: options('Dry', 'Muddy') },
  { name: 'Minutes on foot', type: 'number' },
  { name: 'Best in', type: 'multimenu', param1: options('Spring', 'Summer', 'Autumn', 'Winter') },
  { name: 'Bring', type: 'checkbox', param1: options('Boots', 'Net', 'Hand lens', 'Binoculars') },
  { name: 'Last visit', type: 'date' },
  { name: 'Position', type: 'latlong' },
  { name: 'Directions', type: 'file', param3: '1048576' },
  { name: 'Website', type: 'url' },
]

/**
 * The fields that a card shows as a list of terms. Each string serves both as the visible label
 * and as the placeholder, so it has to match a field's name exactly. A field added above does not
 * show up on the cards until it is named here or in `card`.
 */
const facts = ['Ground', 'Minutes on foot', 'Best in', 'Bring', 'Last visit', 'Position']

/**
 * Used for the list and for the single view, which differ in the actions passed as `footer`: only
 * the list offers ##more##, since the single view is already the full entry. The tags between ##
 * marks stand for facts about the entry or actions on it, not for fields.
 */
const card = (footer: string) => `<article class="card">
<div class="cover">[[Picture]]</div>
<h2>[[Name]]</h2><p class="kind">[[Landscape]]</p>
[[Description]]
<dl>${facts.map((name) => `<dt>${name}</dt><dd>[[${name}]]</dd>`).join('')}</dl>
[[Directions]]<p>[[Website]]</p>
<footer>##userpicture## <span class="by">##user##</span> ${footer}</footer>
</article>`

/** Labels and fields side by side, as in the templates that the site suggests. */
const table = (names: string[]) =>
  `<table><tbody>
${names.map((name) => `<tr><td><label for="[[${name}#id]]">${name}</label></td><td>[[${name}]]</td></tr>`).join('\n')}
</tbody></table>`

/**
 * The `cards` class comes from the header of the list template, so the grid and the borders apply
 * to the list and not to the single view. Columns are at least 260 pixels wide with gaps of 16, so
 * a third one fits from 812 pixels (3 × 260 + 2 × 16). The automatic top margin pushes each footer
 * to the bottom, which lines them up when cards in a row differ in length.
 */
const csstemplate = `.cards { display: grid; grid-template-columns: repeat(auto-fill, minmax(260px, 1fr)); gap: 16px }
.card { display: flex; flex-direction: column; gap: 8px }
.cards .card { padding: 12px; border: 1px solid #dde2e8; border-radius: 10px }
.card h2, .card p, .card dl { margin: 0 }
.cover button, .cover img { display: block; width: 100% }
.cover img { aspect-ratio: 2; object-fit: cover; border-radius: 6px }
.kind, dt { color: #55606e }
dl { display: grid; grid-template-columns: auto 1fr; gap: 4px 12px }
dd { margin: 0 }
footer { display: flex; flex-wrap: wrap; align-items: center; gap: 4px; margin-top: auto }
.by { flex: 1; margin-left: 4px }`

/** As cards: a few entries, without groups or approval. */
export const fieldSites = (): Sample => ({
  module: {
    id: 271,
    instance: 2,
    section: 13,
    name: 'Places worth a visit',
    intro: '<p>Know a good spot within walking distance? Tell the others how to get there.</p>',
  },
  requiredentries: 0,
  settings: {
    timeavailablefrom: 0,
    timeavailableto: 0,
    comments: false,
    approval: false,
    manageapproved: true,
    listtemplateheader: '<div class="cards">',
    listtemplate: card('<span>##more####edit####delete##</span>'),
    listtemplatefooter: '</div>',
    singletemplate: `${card('##edit####delete##')}<p class="kind">Changed on ##timemodified##</p>`,
    addtemplate: table(fields.map(({ name }) => name)),
    asearchtemplate: formOf(
      fields.map(({ name }) => name),
      false,
    ),
    csstemplate,
  },
  fields,
  entries: [
    {
      userid: 6,
      daysAgo: 12,
      values: {
        Name: 'The beech hanger',
        Picture: picture('leaf.jpg', 'A leaf against the light'),
        Description: '<p>Turn over the dead wood, and put it back as it lay.</p>',
        Landscape: 'Woodland',
        Ground: 'Dry',
        'Minutes on foot': '25',
        'Best in': 'Autumn',
        Bring: 'Hand lens',
        'Last visit': dateOf(-13),
        Position: ['51.4712', '-0.0134'],
        Website: 'https://woods.example/beech-hanger',
      },
    },
    {
      userid: 5,
      daysAgo: 8,
      values: {
        Name: 'Behind the old house',
        Picture: picture('college.jpg', 'The house by the pond'),
        Description: '<p>Bats come out from under the roof at dusk.</p>',
        Landscape: 'Garden',
        Ground: 'Dry',
        'Minutes on foot': '2',
        'Best in': 'Summer',
        Bring: 'Binoculars',
        'Last visit': dateOf(-9),
        Position: ['51.4771', '-0.0009'],
      },
    },
    {
      userid: 3,
      daysAgo: 4,
      values: {
        Name: 'The north bank',
        Picture: picture('pond.jpg', 'The pond in the morning'),
        Description: '<p>Shallow and sunny, so the <b>spawn</b> is here first.</p>',
        Landscape: 'Water',
        Ground: 'Muddy',
        'Minutes on foot': '6',
        'Best in': 'Spring##Summer',
        Bring: 'Boots##Net',
        'Last visit': dateOf(-5),
        Position: ['51.4769', '0'],
        Directions: ['way.pdf', '', { pdf: ['To the north bank', 'Left at the shed.'] }],
        Website: 'https://wildlife.example/ponds',
      },
    },
  ],
})
