import type { BankQuestion } from './types/index.ts'

/** Biology questions of every type, by name. */
export const bank = {
  introduction: {
    type: 'description',
    text: `<p>These questions are about the cells that we looked at under the microscope.</p>
<p><img src="@@PLUGINFILE@@/cells.jpg" alt="Cells under the microscope" width="480"></p>`,
  },
  powerhouse: {
    type: 'multichoice',
    text: '<p>Which organelle releases energy from glucose?</p>',
    choices: [
      { text: 'The mitochondrion', fraction: 1, feedback: 'Yes, respiration happens there.' },
      { text: 'The nucleus', feedback: 'The nucleus holds the DNA.' },
      { text: 'The ribosome', feedback: 'Ribosomes make proteins.' },
      { text: 'The vacuole', feedback: 'The vacuole stores water and salts.' },
    ],
    hints: ['Muscle cells have thousands of them.', 'It has a folded inner membrane.'],
    generalFeedback: 'The more energy a cell needs, the more mitochondria it has.',
  },
  plantParts: {
    type: 'multichoice',
    multiple: true,
    mark: 2,
    text: '<p>Which of these do plant cells have, but animal cells <em>not</em>?</p>',
    choices: [
      { text: 'A cell membrane', fraction: -0.5, feedback: 'Every cell has a membrane.' },
      { text: 'A cell wall', fraction: 0.5, feedback: 'It is made of cellulose.' },
      { text: 'Chloroplasts', fraction: 0.5 },
      { text: 'Cytoplasm', fraction: -0.5 },
    ],
    hints: ['Two of them are right.'],
  },
  bacteria: {
    type: 'truefalse',
    text: '<p>Bacteria keep their DNA in a nucleus.</p>',
    choices: [{ text: 'True' }, { text: 'False', fraction: 1 }],
    generalFeedback: 'Their DNA lies free in the cytoplasm, as one loop.',
  },
  divisions: {
    type: 'calculatedmulti',
    text: '<p>A bacterium divides every 20 minutes. How many are there after 2 hours?</p>',
    choices: [{ text: '12' }, { text: '32' }, { text: '64', fraction: 1 }, { text: '128' }],
    generalFeedback: 'Six divisions make 2<sup>6</sup> cells.',
  },
  pigment: {
    type: 'shortanswer',
    text: '<p>What is the green pigment of leaves called?</p>',
    answers: [
      { text: 'chlorophyll', fraction: 1 },
      { text: 'chloroplast', fraction: 0, feedback: 'That is the organelle which holds it.' },
    ],
    hints: ['It begins like the organelle that holds it.'],
  },
  osmosis: {
    type: 'shortanswer',
    text: '<p>Water enters a root hair cell by _____, without using energy.</p>',
    answers: [
      { text: 'osmosis', fraction: 1 },
      { text: 'diffusion', fraction: 0.5, feedback: 'True, but for water there is a better word.' },
    ],
  },
  chromosomes: {
    type: 'numerical',
    text: '<p>How many chromosomes does a human skin cell have?</p>',
    value: 46,
    generalFeedback: 'They form 23 pairs.',
  },
  cellSize: {
    type: 'calculated',
    text: '<p>At a magnification of 400 a cell appears 18 mm long. How long is it, in µm?</p>',
    value: 45,
    tolerance: 0.5,
    hints: ['One millimetre is 1000 µm.'],
  },
  magnification: {
    type: 'calculatedsimple',
    text: '<p>The eyepiece magnifies 10 times, the objective 40 times. What is the total?</p>',
    value: 400,
  },
  organelles: {
    type: 'match',
    mark: 3,
    text: '<p>Match each part of the cell with its job.</p>',
    pairs: [
      ['Nucleus', 'Holds the genes'],
      ['Ribosome', 'Makes proteins'],
      ['Cell membrane', 'Controls what goes in and out'],
    ],
    distractors: ['Absorbs light'],
    hints: ['One job belongs to none of them.'],
  },
  specialCells: {
    type: 'randomsamatch',
    mark: 2,
    text: `<p>Use the table to name each cell.</p>
<table><tr><th>Sample</th><th>Nucleus</th><th>Cell wall</th></tr>
<tr><td>A</td><td>no</td><td>no</td></tr><tr><td>B</td><td>yes</td><td>yes</td></tr></table>`,
    pairs: [
      ['Sample A', 'Red blood cell'],
      ['Sample B', 'Onion cell'],
    ],
    distractors: ['Cheek cell'],
  },
  photosynthesis: {
    type: 'gapselect',
    mark: 3,
    text: '<p>In the light, a leaf takes in [[1]] and water. It makes [[2]] and gives off [[4]].</p>',
    choices: ['carbon dioxide', 'glucose', 'nitrogen', 'oxygen'],
    hints: ['Respiration is the same reaction backwards.'],
  },
  onionSlide: {
    type: 'multianswer',
    mark: 4,
    text: `<p>Onion skin is stained with [[1]], and first viewed with the [[2]] objective.</p>
<p>The cover slip is lowered at an angle in order to</p>[[3]]
<p>With a light microscope you can then see</p>[[4]]`,
    parts: [
      { control: 'text', right: ['iodine'] },
      { control: 'select', right: ['weakest'], choices: ['strongest', 'weakest'] },
      {
        control: 'radio',
        right: ['keep air bubbles out'],
        choices: ['keep air bubbles out', 'spread the stain'],
      },
      {
        control: 'checkbox',
        right: ['cell walls', 'nuclei'],
        choices: ['cell walls', 'nuclei', 'ribosomes'],
      },
    ],
  },
  transport: {
    type: 'ddwtos',
    mark: 4,
    text: `<p>Water climbs through the [[1]], which is made of [[4]] cells. Sugar travels in the [[2]],
whose cells are [[5]]. The cells of the root tip are [[5]] too.</p>`,
    items: [
      { text: 'xylem' },
      { text: 'phloem' },
      { text: 'cuticle' },
      { text: 'dead', group: 3, infinite: true },
      { text: 'living', group: 3, infinite: true },
    ],
    hints: ['Wood is old xylem.'],
  },
  plantCell: {
    type: 'ddimageortext',
    mark: 4,
    text: '<p>Label the plant cell.</p>',
    background: { url: '@@PLUGINFILE@@/plant-cell.svg', alt: 'A plant cell with four pointers' },
    items: [
      { text: 'Cell wall' },
      { text: 'Chloroplast' },
      { text: 'Nucleus' },
      { text: 'Ribosome' },
      { text: 'Vacuole' },
    ],
    zones: [
      { right: 1, xy: '466,37', label: 'The thick outer layer' },
      { right: 3, xy: '466,107', label: 'The large purple ball' },
      { right: 5, xy: '466,239', label: 'The blue space in the middle' },
      { right: 2, xy: '466,309', label: 'A small green oval' },
    ],
    hints: ['One of the five is too small to be labelled here.'],
  },
  frogYear: {
    type: 'ddimageortext',
    mark: 3,
    text: '<p>What would you find at the pond in each month?</p>',
    background: { url: '@@PLUGINFILE@@/frog-year.svg', alt: 'A pond in March, May and August' },
    items: [
      { text: 'Frog', image: '@@PLUGINFILE@@/frog-adult.svg' },
      { text: 'Frogspawn', image: '@@PLUGINFILE@@/frog-eggs.svg' },
      { text: 'Tadpole', image: '@@PLUGINFILE@@/frog-tadpole.svg' },
    ],
    zones: [
      { right: 2, xy: '50,90', label: 'March' },
      { right: 3, xy: '258,90', label: 'May' },
      { right: 1, xy: '466,90', label: 'August' },
    ],
  },
  pondLife: {
    type: 'ddmarker',
    mark: 4,
    text: '<p>Mark every vertebrate, the mollusc, and the plant that lives wholly under water.</p>',
    background: {
      url: '@@PLUGINFILE@@/pond-life.svg',
      alt: 'A pond with two fish, a snail, a dragonfly, pondweed and bulrushes',
    },
    markers: [{ text: 'Vertebrate' }, { text: 'Mollusc', count: 1 }, { text: 'Plant', count: 1 }],
    zones: [
      { right: 1, shape: 'circle', coords: '246,208;52' },
      { right: 1, shape: 'circle', coords: '424,248;52' },
      { right: 2, shape: 'rectangle', coords: '308,312;92,60' },
      { right: 3, shape: 'polygon', coords: '20,200;90,196;164,226;146,366;36,370' },
    ],
    hints: ['An insect has no backbone.'],
  },
  wilting: {
    type: 'essay',
    format: 'editor',
    mark: 4,
    text: '<p>Explain why a lettuce leaf goes limp in salt water.</p>',
  },
  method: {
    type: 'essay',
    format: 'plain',
    mark: 2,
    text: '<p>List the steps of preparing a slide, one on each line.</p>',
  },
} satisfies Record<string, BankQuestion>

/** Questions that keep an attempt from being made, or submitted, in the application. */
export const awkwardQuestions = {
  drawing: {
    type: 'essay',
    format: 'editor',
    allowsAttachments: true,
    mark: 4,
    text: '<p>Describe the cell that you saw, and attach your drawing of it.</p>',
  },
  glucose: {
    type: 'formula',
    text: '<p>Write the formula of glucose.</p>',
    answers: [{ text: 'C6H12O6', fraction: 1 }],
  },
} satisfies Record<string, BankQuestion>
