/*
 * Holds the sample entries of a glossary about cells as plain data, together with the categories
 * they can belong to. Each row gives the concept, its author's user id, its category ids and its
 * text, and ends with an object of extras if it needs one. The short names for the ids exist only
 * to keep the rows readable. The order of the rows carries meaning, so a new entry belongs at the
 * end unless the others are meant to shift.
 */
import type { FileSource } from '../../state.ts'

/**
 * Have to be ids of users on the site, because the request by author looks up each entry's userid
 * with findAuthor.
 */
const [maya, amara, oliver, priya, tomas, wei] = [3, 4, 5, 6, 7, 8]
/**
 * A row may have none, one or several of these. Osmosis has [2, 3], so a list of all categories
 * shows it under both, whereas Cell has an empty array and comes under the uncategorised ones.
 */
const [parts, processes, laboratory] = [1, 2, 3]

/**
 * Stands in the order of the names, which makes the ids run 3, 1, 2. Keep the ids in step with the
 * constants above, as the rows refer to nothing else.
 */
export const cellCategories = [
  { id: laboratory, name: 'In the laboratory' },
  { id: parts, name: 'Parts of a cell' },
  { id: processes, name: 'What cells do' },
]

/**
 * Rows without extras leave the whole object out, so code that reads a row has to expect undefined
 * here as well as for each field.
 */
interface Details {
  /**
   * The search compares a query with these too: 'nuclei' finds Nucleus, although the concept
   * doesn't contain it.
   */
  aliases?: string[]
  /** Those that the definition shows. */
  pictures?: Record<string, FileSource>
  files?: Record<string, FileSource>
  /**
   * Only the last row, Plasmolysis, sets this.
   */
  isPending?: boolean
  wasRevised?: boolean
}

/** Line breaks in `text` separate paragraphs. */
type Sample = [concept: string, userid: number, categories: number[], text: string, more?: Details]

/** One a day, the oldest first. */
// prettier-ignore
export const cellWords: Sample[] = [
  ['Cell', amara, [], 'The smallest thing that is alive by itself. Every cell comes from another cell.'],
  ['Nucleus', maya, [parts], 'Holds the chromosomes. Under our microscopes it is the dark spot that takes up most of the stain.', { aliases: ['nuclei'], wasRevised: true }],
  ['Cytoplasm', oliver, [parts], 'The jelly that fills a cell. Most of its chemistry happens here.'],
  ['Cell membrane', priya, [parts], 'A thin, oily skin that decides what gets in and what gets out.'],
  ['Cell wall', tomas, [parts], 'A stiff box of cellulose around a plant cell. Animal cells have none.'],
  ['Chloroplast', priya, [parts],
    'The green grain in which a plant makes sugar from light, water and carbon dioxide. A leaf cell has about fifty.\n' +
    '<img src="@@PLUGINFILE@@/plant-cell.svg" alt="A plant cell with its chloroplasts" width="360">',
    {
      pictures: { 'plant-cell.svg': { asset: 'plant-cell.svg' } },
      files: { 'Counting chloroplasts.pdf': { pdf: ['Counting chloroplasts', 'Take one leaf of moss.', 'Count in five cells and work out the mean.'] } },
    }],
  ['Vacuole', wei, [parts], 'A bag of sap that keeps a plant cell firm.'],
  ['Mitochondrion', maya, [parts], 'Where sugar is broken down with oxygen to release energy. Muscle cells are full of them.', { aliases: ['mitochondria'] }],
  ['Ribosome', oliver, [parts], 'Builds proteins, one amino acid after the other.'],
  ['Objective', amara, [laboratory], 'The lens nearest to the slide. Always start with the shortest.'],
  ['Eyepiece', tomas, [laboratory], 'The lens that you look through. Ours magnify ten times.'],
  ['Magnification', wei, [laboratory], 'Eyepiece times objective: 10 × 40 makes things look 400 times as long.'],
  ['Cover slip', priya, [laboratory], 'The thin glass on top of a specimen. Lower it at an angle, or you will be studying air bubbles.'],
  ['Stain', maya, [laboratory], 'A dye that makes parts of a cell visible, such as iodine for starch.'],
  ['Diffusion', oliver, [processes], 'Particles spread from where there are many to where there are few. It costs the cell nothing.'],
  ['Osmosis', amara, [processes, laboratory], 'The diffusion of water through a membrane. We measured it with potato sticks in salt water.', { files: { 'Potato sticks.csv': { text: 'salt %,before g,after g\n0,5.0,5.6\n2,5.0,4.7\n5,5.1,4.2\n' } } }],
  ['Active transport', tomas, [processes], 'Pumping a substance to where there is more of it already. This takes energy.'],
  ['Photosynthesis', wei, [processes], 'Carbon dioxide and water become glucose and oxygen, driven by light.'],
  ['Respiration', priya, [processes], 'Releasing the energy in glucose. Plants do it too, day and night.'],
  ['Enzyme', maya, [], 'A protein that speeds up one reaction and is not used up by it.'],
  ['Chromosome', oliver, [parts], 'One long molecule of DNA, wound up. Our cells have 46.'],
  ['DNA', amara, [parts], 'The molecule that carries the instructions for building proteins.'],
  ['Gene', wei, [], 'A stretch of DNA with the instructions for one protein.'],
  ['Mitosis', tomas, [processes], 'The division of a nucleus into two that are exactly alike.'],
  ['Cilia', priya, [parts], 'Tiny hairs that beat in waves. A paramecium rows with thousands of them.'],
  ['Flagellum', oliver, [parts], 'A long whip that drives a cell through water.'],
  ['Tissue', amara, [], 'Many similar cells that do one job together.'],
  ['Bacterium', wei, [], 'A living thing of one small cell, without a nucleus.', { aliases: ['bacteria'] }],
  ['Turgor', tomas, [processes], 'The pressure of the sap against the cell wall. A plant wilts when it drops.'],
  ['Plasmolysis', maya, [processes], 'In salt water the inside of a plant cell shrinks away from its wall.', { isPending: true }],
]
