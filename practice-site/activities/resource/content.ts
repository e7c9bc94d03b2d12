/*
 * Fills the practice site with file resources: documents, an image, a video, a small website and a
 * series of downloads. Each goes through `addResource`, which first adds the module and then
 * stores its files in that module's content area. The page texts are constants declared below the
 * function, so it can run only after this module has been evaluated.
 */
import { day } from '../../content/dates.ts'
import type { CourseModule, FileSource, SiteState, StoredFile } from '../../state.ts'
import { addFiles, addModule, pageStyle, webPage } from '../seed.ts'

/**
 * Leaves `modname` optional because `addResource` supplies it.
 */
type Details = Pick<CourseModule, 'id' | 'section' | 'name'> & Partial<CourseModule>

const megabyte = 1024 * 1024

export function seedResources(state: SiteState) {
  // Returns the stored file objects in the order of `files`, so a caller can still change them in
  // the state.
  function addResource(details: Details, files: Record<string, FileSource>) {
    return addFiles(
      state,
      addModule(state, { modname: 'resource', ...details }),
      'content/1',
      files,
    )
  }

  addResource(
    {
      id: 103,
      section: 10,
      instance: 1,
      name: 'Course handbook',
      intro: '<p>Dates, rules and marks on two pages.</p>',
      completion: 'automatic',
      completesOnView: true,
    },
    { 'Course handbook.pdf': { pdf: handbookText } },
  )
  addResource(
    {
      id: 141,
      section: 14,
      instance: 2,
      name: 'Mock exam',
      availabilityinfo: 'Not available unless: You belong to <b>Pond team</b>',
    },
    { 'Mock exam.pdf': { pdf: ['Mock exam', '1. What does a membrane do?'] } },
  )
  // Without an `instance`, `addModule` derives one from the id, here 5225. The per cent sign is
  // part of the stored name, so an address made from it has to encode it.
  addResource(
    { id: 225, section: 13, name: 'A leaf, close up', intro: '<p>Follow one vein to its end.</p>' },
    { 'Leaf 100%.jpg': { asset: 'leaf.jpg' } },
  )
  addResource(
    { id: 226, section: 13, name: 'A paramecium swims' },
    { 'paramecium.webm': { asset: 'paramecium.webm' } },
  )
  // The keys are paths: "animals/tadpole.html" is stored as "tadpole.html" in "/animals/", and
  // "index.html" in "/". Pages one folder down pass "../" so that they still find the style sheet
  // at the top.
  addResource(
    { id: 227, section: 13, name: 'Key to pond animals' },
    {
      'index.html': webPage('Key to pond animals', key),
      'animals/tadpole.html': webPage('A tadpole', tadpole, '../'),
      'quiz/index.html': webPage('Who lives here?', quiz, '../'),
      'quiz/player.js': { text: quizPlayer },
      'quiz/questions.json': { text: '["Which animal breathes through its skin?"]' },
      'images/pond.jpg': { asset: 'pond.jpg' },
      'style.css': pageStyle,
    },
  )

  // Ids and instances count up with the list: "Small text.txt" is module 501 with instance 10,
  // "Lost homework.pdf" is 508 with 17. A new entry in the middle moves those after it.
  for (const [index, { name, source, ...behaviour }] of makeFiles().entries()) {
    const details = { id: 501 + index, section: 50, instance: 10 + index }
    // The module loses the ending, the file keeps it: "Slow lecture notes" holds "Slow lecture
    // notes.dat".
    const [file] = addResource({ ...details, name: name.replace(/\.\w+$/, '') }, { [name]: source })
    // Changes the object that is already in the state, because `addFiles` takes no `speed` or
    // `isLost` and sets its own date.
    Object.assign(file, behaviour, { timemodified: day(-50) })
  }
}

const key = `
<img src="images/pond.jpg" alt="The pond behind the school">
<p>Count the legs of what you caught. No legs, a round head and a tail?
<a href="animals/tadpole.html">Look here</a>.</p>
<p>Then <a href="quiz/index.html">test yourself</a>.</p>`

/** An exercise as authoring tools export it: for a SCORM player, if there is one around it, or for any web server. */
const quiz = '<ol></ol><script src="player.js"></script>'
/**
 * "questions.json" is resolved against the page in "quiz/", not against the top folder. The script
 * stands after the list in the page, so the `ol` exists when the questions arrive.
 */
const quizPlayer = `let found = window
while (!found.API && found.parent !== found) found = found.parent
const request = new XMLHttpRequest()
request.open('GET', 'questions.json')
request.onload = () => {
  for (const question of JSON.parse(request.responseText)) {
    document.querySelector('ol').appendChild(document.createElement('li')).textContent = question
  }
}
request.send()`

const tadpole = `
<p>In twelve weeks it will be a frog. Put it back where you found it.</p>
<p><a href="../index.html">Back to the key</a></p>`

const handbookText = [
  'Introduction to Biology: handbook',
  'Lessons are on Mondays and Wednesdays at 9:00 in room 204. The laboratory is open on ' +
    'Thursdays from 14:00 to 17:00, for everybody who has passed "Safe in the laboratory".',
  'Your mark is made of the drawing (20 %), the quiz (20 %), the poster (20 %) and the exam (40 %).',
  'Work that comes late loses ten points a day. Ask before the date, not after it.',
]

/** Files for trying downloads, one resource each. */
function makeFiles(): Pick<StoredFile, 'name' | 'source' | 'speed' | 'isLost'>[] {
  // The large files give a size instead of a content. At `megabyte / 8`, the slow ones of 2, 3 and
  // 4 MB last 16, 24 and 32 units of time.
  return [
    { name: 'Small text.txt', source: { text: 'Hello.\n' } },
    { name: 'Measurements (5 MB).dat', source: { size: 5 * megabyte } },
    { name: 'Map collection (15 MB).dat', source: { size: 15 * megabyte } },
    { name: 'Lecture (200 MB).dat', source: { size: 200 * megabyte } },
    { name: 'Slow lecture notes.dat', source: { size: 2 * megabyte }, speed: megabyte / 8 },
    { name: 'Slow lecture slides.dat', source: { size: 3 * megabyte }, speed: megabyte / 8 },
    { name: 'Slow lecture recording.dat', source: { size: 4 * megabyte }, speed: megabyte / 8 },
    { name: 'Lost homework.pdf', source: { pdf: ['Nobody will ever read this'] }, isLost: true },
  ]
}
