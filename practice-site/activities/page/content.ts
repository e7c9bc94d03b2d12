/*
 * Fills the site state with the course's page activities. Each `addPage` call creates a module,
 * stores its HTML as `index.html`, and then stores the files which that HTML refers to. The texts
 * further down are constants read only while `seedPages` runs, so it must not be called before
 * this module has finished loading. Names in a page's file map and addresses in its HTML have to
 * agree, because nothing here checks one against the other.
 */
import { day } from '../../content/dates.ts'
import type { CourseModule, FileSource, SiteState } from '../../state.ts'
import { addFiles, addModule, foreignUrl } from '../seed.ts'
import { countingSheet, multiplying } from './multiplying.ts'

/**
 * Only these three fields are required. Several pages leave out `instance`, for example 230 and
 * 222, and leave that to `addModule`.
 */
type Details = Pick<CourseModule, 'id' | 'section' | 'name'> & Partial<CourseModule>

export function seedPages(state: SiteState, siteUrl: string) {
  // `files` defaults to an empty map, so a page of plain text needs no third argument.
  function addPage(details: Details, text: string, files: Record<string, FileSource> = {}) {
    // `details` is spread last, so a `modname` given there would replace 'page'.
    const module = addModule(state, { modname: 'page', ...details })
    addFiles(state, module, 'content', { 'index.html': { text } })
    // The page's own files carry a revision in their address; the main file has none.
    addFiles(state, module, 'content/4', files)
  }
  // `as const` keeps 'automatic' as a literal type, which a later spread into `Details` would
  // otherwise widen to string.
  const onView = { completion: 'automatic', completesOnView: true } as const

  addPage({ id: 2, section: 2, instance: 2, name: 'Opening hours' }, openingHours)
  // The microscope page is module 112 but instance 1: the two numbers are independent. The image
  // map in the multiplying page links to it by module id, so changing 112 breaks that link.
  addPage(
    {
      id: 112,
      section: 11,
      instance: 1,
      name: 'Using the microscope',
      intro: '<p>Read this before you touch one.</p>',
      completion: 'manual',
      completed: { 3: day(-20) },
    },
    microscope(foreignUrl(siteUrl)),
    {
      'microscope.png': { asset: 'microscope.png' },
      'paramecium.webm': { asset: 'paramecium.webm' },
      'paramecium.vtt': { asset: 'paramecium.vtt' },
      'pond.mp3': { asset: 'pond.mp3' },
      'Checklist.pdf': { pdf: checklist },
    },
  )
  // The key holds a plain space, while the HTML asks for `Counting%20sheet.pdf`; the two match
  // once the address is decoded.
  addPage(
    { id: 230, section: 13, name: 'How fast do they multiply?' },
    multiplying(foreignUrl(siteUrl)),
    { 'microscope.png': { asset: 'microscope.png' }, 'Counting sheet.pdf': { pdf: countingSheet } },
  )
  addPage(
    { id: 211, section: 21, instance: 3, name: 'A letter from Paris', completion: 'manual' },
    letter,
  )
  addPage({ id: 222, section: 22, name: 'Five questions for any source', ...onView }, questions)
  // The key includes a folder and a space, and the text refers to it as `images/old%20map.jpg`.
  addPage({ id: 223, section: 22, name: 'How to read an old map', ...onView }, maps, {
    'images/old map.jpg': { asset: 'history.jpg' },
  })
  addPage({ id: 224, section: 22, name: 'Quoting and footnotes' }, quoting)
  addPage({ id: 301, section: 30, instance: 4, name: 'Where to find numbers' }, numbers)
  addPage({ id: 401, section: 40, instance: 5, name: 'Sleep first' }, sleep)
}

/**
 * A function, unlike most of the texts beside it, because the leaf image needs the address of
 * another site, which is known only when seeding. The other media are relative and must be among
 * the files passed with page 112; `microscope.png` serves both as picture and as video poster.
 */
const microscope = (elsewhere: string) => `
<h3>In five steps</h3>
<ol>
  <li>Carry it with both hands.</li>
  <li>Begin with the smallest lens.</li>
  <li>Lower the table, then look, then bring it up slowly.</li>
  <li>Only then turn to the next lens.</li>
  <li>Cover it when you are done.</li>
</ol>
<p><img src="microscope.png" alt="The parts of a microscope" width="1600" height="900"></p>
<h3>See how it moves</h3>
<p><video controls width="640" poster="microscope.png">
  <source src="paramecium.webm" type="video/webm">
  <track src="paramecium.vtt" kind="subtitles" srclang="en" label="English" default>
</video></p>
<p><audio controls src="pond.mp3"></audio></p>
<p>More in the <a href="Checklist.pdf">checklist (PDF)</a>, in the
<a href="/mod/glossary/view.php?id=114">glossary</a> and at
<a href="https://microscopes.example/">the maker of our microscopes</a>.</p>
<p>A leaf, from another site: <img src="${elsewhere}/leaf.jpg" alt="A leaf" width="320"></p>`

/**
 * The text of `Checklist.pdf`, one string for each line.
 */
const checklist = [
  'Before you leave',
  'Smallest lens in place.',
  'Slides washed and back in their box.',
  'Light off, cover on.',
  'Your name in the list beside the door.',
]

const openingHours =
  '<p>The library is open from 8:00 to 20:00, the canteen from 11:30 to 14:00.</p>'

const letter = `
<p>A cloth merchant writes home to her sister in the summer of 1789:</p>
<blockquote>“The streets are full of people who talk to strangers as if they had always known them.
Nobody can say what tomorrow will be, and nobody seems to mind.”</blockquote>
<p>What does she see, and what does she leave out? Bring one sentence about each to class.</p>`

const questions = `
<p>A source was not written for you. Before you believe it, ask:</p>
<ol>
  <li><b>Who</b> made it, and what could they know?</li>
  <li><b>When</b>: on the same day, or forty years later?</li>
  <li><b>For whom</b> was it meant?</li>
  <li><b>Why</b> was it made, and who paid for it?</li>
  <li><b>What is missing</b> that you would have expected?</li>
</ol>`

const maps = `
<p><img src="images/old%20map.jpg" alt="An old map" width="700"></p>
<p>Begin at the edges: the title, the scale and the maker's name tell you whom the map had to please.
Then look at what stands in the middle, and at what was left blank.</p>`

const quoting = `
<p>Quote when the exact words matter; otherwise say it in your own. Either way a footnote names the
author, the title, the year and the page, so that your reader can check it.</p>`

const numbers = '<p>Begin with the weather, the canteen and the bus.</p>'

const sleep = '<p>What you learn in the evening is sorted during the night.</p>'
