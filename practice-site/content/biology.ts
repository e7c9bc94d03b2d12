import { areaOf } from '../areas.ts'
import type { CourseModule, StoredFile } from '../state.ts'
import { biologyId } from './courses.ts'
import { day } from './dates.ts'

type Details = Partial<CourseModule>

function activity(id: number, section: number, type: string, name: string, details: Details = {}) {
  // `instance` defaults to 1; further activities of a type must set their own.
  return { id, course: biologyId, section, modname: type, instance: 1, name, ...details }
}

const link = (title: string, href: string, level = 0, subitems: object[] = []) => ({
  title,
  href,
  level,
  subitems,
})

const bookContents = JSON.stringify([
  link('What a cell is', '1/index.html', 0, [link('How small is small?', '2/index.html', 1)]),
  link('Inside the cell', '3/index.html'),
])

const readerContents = JSON.stringify([
  link('Food webs', 'web.html', 0, [link('Who eats whom', 'eaters.html', 1)]),
  link('Energy', 'energy.html'),
])

export const makeBiology = (foreignUrl: string): CourseModule[] => [
  activity(101, 10, 'forum', 'Announcements', { intro: '<p>News from your teacher.</p>' }),
  activity(102, 10, 'label', 'Welcome', {
    showsIntro: true,
    intro:
      '<p><span lang="en" class="multilang">Welcome to biology!</span>' +
      '<span lang="de" class="multilang">Willkommen in der Biologie!</span></p>' +
      '<p><img src="@@PLUGINFILE@@/pond.jpg" alt="The pond behind the school" width="700"></p>',
  }),
  activity(103, 10, 'resource', 'Course handbook', {
    intro: '<p>Dates, rules and marks on two pages.</p>',
    completion: 'automatic',
  }),
  activity(104, 10, 'chat', 'Ask me on Thursdays', {
    intro: '<p>Thursdays from 17:00 to 18:00.</p>',
  }),

  activity(111, 11, 'book', 'The living cell', { structure: bookContents, completion: 'manual' }),
  activity(113, 11, 'quiz', 'Parts of a cell', {
    intro: '<p>Ten questions, two attempts.</p>',
    completion: 'automatic',
    maxgrade: 10,
  }),
  activity(114, 11, 'glossary', 'Words of the cell', {
    intro: '<p>Every new word gets its own entry.</p>',
  }),
  activity(115, 11, 'assign', 'Draw what you see', {
    intro:
      '<p>Draw an onion cell and name five of its parts. ' +
      '<a href="@@PLUGINFILE@@/Example%20drawing.pdf">An example</a></p>',
    showsIntro: true,
    completion: 'automatic',
    maxgrade: 100,
  }),

  activity(116, 11, 'label', 'In the pond water', {
    instance: 2,
    showsIntro: true,
    intro: pondWater(foreignUrl),
  }),

  activity(121, 12, 'lesson', 'From gene to protein', { maxgrade: 100 }),
  activity(122, 12, 'scorm', 'Safe in the laboratory', {
    intro: '<p>Everybody has to pass this once.</p>',
    maxgrade: 100,
  }),
  activity(123, 12, 'url', 'A gene, letter by letter', {
    externalurl: 'https://genes.example/browser?gene=INS&view=letters',
  }),
  activity(124, 12, 'folder', 'Worksheets'),

  activity(131, 13, 'forum', 'Field notes', {
    instance: 2,
    groupmode: 1,
    intro: '<p>What did you see, where, and when?</p>',
  }),
  activity(132, 13, 'data', 'Species we found', { groupmode: 2 }),
  activity(133, 13, 'wiki', 'Pond diary', { indent: 1 }),
  activity(134, 13, 'feedback', 'How was the field trip?', { completion: 'automatic' }),
  activity(135, 13, 'survey', 'About your learning'),
  activity(136, 13, 'workshop', 'Review a poster', { maxgrade: 50 }),
  activity(137, 13, 'imscp', 'Ecology reader', { structure: readerContents }),
  activity(138, 13, 'lti', 'Climate simulator', {
    intro: '<p>Opens at our partner university.</p>',
  }),

  activity(141, 14, 'resource', 'Mock exam', {
    instance: 2,
    availabilityinfo: 'Not available unless: You belong to <b>Pond team</b>',
  }),
  activity(142, 14, 'assign', 'Poster about an animal', { instance: 2, isHidden: true }),
]

/** A label with every kind of embedded content. */
const pondWater = (foreignUrl: string) => `
<h4>In the pond water</h4>
<p><video controls width="640" poster="@@PLUGINFILE@@/pond.jpg">
  <source src="@@PLUGINFILE@@/paramecium.webm" type="video/webm">
  <track src="@@PLUGINFILE@@/paramecium.vtt" kind="subtitles" srclang="en" label="English" default>
</video></p>
<p>How to take a sample: <a href="@@PLUGINFILE@@/Taking%20samples.pdf">Taking samples (PDF)</a>.
Questions go to the <a href="/mod/forum/view.php?id=131">field notes</a>.</p>
<p><img src="${foreignUrl}/leaf.jpg" alt="A leaf, shown by another site" width="320"></p>`

const chapter = (title: string, ...paragraphs: string[]) =>
  `<h3>${title}</h3>${paragraphs.map((text) => `<p>${text}</p>`).join('')}`

const page = (title: string, text: string) =>
  `<!doctype html><title>${title}</title><link rel="stylesheet" href="reader.css"><h1>${title}</h1>${text}`

export function makeBiologyFiles(): StoredFile[] {
  const label = areaOf('module', 102, 'mod_label/intro')
  const handbook = areaOf('module', 103, 'mod_resource/content/1')
  const book = areaOf('module', 111, 'mod_book/chapter')
  const water = areaOf('module', 116, 'mod_label/intro')
  const drawing = areaOf('module', 115, 'mod_assign/intro')
  const worksheets = areaOf('module', 124, 'mod_folder/content/2')
  const reader = areaOf('module', 137, 'mod_imscp/content/1')
  const exam = areaOf('module', 141, 'mod_resource/content/1')
  const files: [area: string, path: string, name: string, source: StoredFile['source']][] = [
    [label, '/', 'pond.jpg', { asset: 'pond.jpg' }],
    [handbook, '/', 'Course handbook.pdf', { pdf: handbookText }],

    [book, '/1/', 'index.html', { text: chapter('What a cell is', ...cellText) }],
    [book, '/1/', 'cells.jpg', { asset: 'cells.jpg' }],
    [book, '/2/', 'index.html', { text: chapter('How small is small?', ...sizeText) }],
    [book, '/3/', 'index.html', { text: chapter('Inside the cell', ...insideText) }],
    [book, '/3/images/', 'microscope.png', { asset: 'microscope.png' }],

    [water, '/', 'pond.jpg', { asset: 'pond.jpg' }],
    [water, '/', 'paramecium.webm', { asset: 'paramecium.webm' }],
    [water, '/', 'paramecium.vtt', { asset: 'paramecium.vtt' }],
    [water, '/', 'Taking samples.pdf', { pdf: ['Taking samples', 'A jar, a label, a lid.'] }],

    [drawing, '/', 'Example drawing.pdf', { pdf: ['An onion cell', 'Wall, nucleus, vacuole.'] }],

    [worksheets, '/', 'Read me first.txt', { text: 'Do the sheets in their order.\n' }],
    [worksheets, '/Genes/', 'Sheet 1.pdf', { pdf: ['Sheet 1', 'Write down your own letters.'] }],
    [worksheets, '/Genes/', 'Sheet 2.pdf', { pdf: ['Sheet 2', 'Find the mistake.'] }],
    [worksheets, '/Genes/Answers/', 'Sheets 1 & 2 #new.pdf', { pdf: ['Answers', 'No peeking.'] }],
    [worksheets, '/Data/', 'peas.csv', { text: 'colour,count\ngreen,152\nyellow,428\n' }],

    [reader, '/', 'web.html', { text: page('Food webs', '<p>Nobody lives alone.</p>') }],
    [reader, '/', 'eaters.html', { text: page('Who eats whom', '<p>Draw the arrows.</p>') }],
    [reader, '/', 'energy.html', { text: page('Energy', '<p>It all begins with light.</p>') }],
    [reader, '/', 'reader.css', { text: 'body { font: 18px/1.6 system-ui; margin: 2rem }' }],
    [reader, '/', 'imsmanifest.xml', { text: '<manifest/>' }],

    [exam, '/', 'Mock exam.pdf', { pdf: ['Mock exam', '1. What does a membrane do?'] }],
  ]
  return files.map(([area, path, name, source]) => ({
    area,
    path,
    name,
    source,
    timemodified: day(-30),
    author: 'Amara Osei',
  }))
}

const handbookText = [
  'Introduction to Biology: handbook',
  'Lessons are on Mondays and Wednesdays at 9:00 in room 204. The laboratory is open on ' +
    'Thursdays from 14:00 to 17:00, for everybody who has passed "Safe in the laboratory".',
  'Your mark is made of the drawing (20 %), the quiz (20 %), the poster (20 %) and the exam (40 %).',
  'Work that comes late loses ten points a day. Ask before the date, not after it.',
]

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
