/*
 * Builds the pages of two sample lessons, as new objects on every call. `jump`, `right` and
 * `wrong` make answers without ids, and `page` numbers them after their page. Ids, order and jumps
 * depend on each other: a jump such as `LESSON_NEXTPAGE` goes by the order of the list, one such
 * as 104 by the page's id. The recorded moves in the seed repeat these ids and some of the texts,
 * so a change here may need one there.
 */
import {
  LESSON_CLUSTERJUMP,
  LESSON_EOL,
  LESSON_NEXTPAGE,
  LESSON_PAGE_BRANCHTABLE,
  LESSON_PAGE_CLUSTER,
  LESSON_PAGE_ENDOFBRANCH,
  LESSON_PAGE_ENDOFCLUSTER,
  LESSON_PAGE_ESSAY,
  LESSON_PAGE_MATCHING,
  LESSON_PAGE_MULTICHOICE,
  LESSON_PAGE_NUMERICAL,
  LESSON_PAGE_SHORTANSWER,
  LESSON_PAGE_TRUEFALSE,
  LESSON_THISPAGE,
} from '../../../src/addons/mod/lesson/constants.ts'
import type { Answer, Page } from './records.ts'

/**
 * The id is missing because it follows from the page and the position, which only `page` knows.
 */
type NewAnswer = Omit<Answer, 'id'>

/**
 * Serves for buttons, and for the single jump of pages that only steer, such as the end of a
 * branch. It scores nothing.
 */
const jump = (answer: string, jumpto: number): NewAnswer => ({
  answer,
  response: '',
  jumpto,
  score: 0,
})
/**
 * Stays on the page, so that `answerQuestion` can offer another try. On a matching page it also
 * makes the pairs, with the term as `answer` and its partner as `response`; those follow two
 * verdicts, which the rendering skips.
 */
const wrong = (answer: string, response = '') => ({ ...jump(answer, LESSON_THISPAGE), response })
/**
 * Scores 2 and goes on to the next page unless told otherwise. Page 107 passes 109 and so skips
 * the second question of its cluster; the essay passes the end of the lesson.
 */
const right = (answer: string, response = '', jumpto = LESSON_NEXTPAGE) => ({
  answer,
  response,
  jumpto,
  score: 2,
})

/** The answers of page 101 are 1011, 1012 and so on. */
function page(
  id: number,
  qtype: number,
  title: string,
  text: string,
  ...answers: NewAnswer[]
): Page {
  // The first answer of page 104 gets 104 * 10 + 0 + 1 = 1041. Ten answers fit: an eleventh on
  // page 104 would be 1051, which is the first of page 105.
  const numbered = answers.map((answer, index) => ({ ...answer, id: id * 10 + index + 1 }))
  // The text is wrapped in one paragraph, so a text with a second one must close and reopen it, as
  // page 101 does. `qoption` is 0, one choice; page 105 sets it to 1 afterwards.
  return { id, qtype, qoption: 0, title, contents: `<p>${text}</p>`, answers: numbered }
}

/** Every type of page, with a branch and a cluster. */
export const geneToProtein = (): Page[] => [
  page(
    101,
    LESSON_PAGE_BRANCHTABLE,
    'Two steps',
    'A gene is a recipe that never leaves the nucleus. The cell first copies it into messenger RNA (<strong>transcription</strong>), and then builds a protein from the copy (<strong>translation</strong>).</p><p><img src="@@PLUGINFILE@@/cells.jpg" alt="Cells with stained nuclei" width="360">',
    jump('Remind me of DNA', 102),
    jump('Begin', 104),
  ),
  page(
    102,
    LESSON_PAGE_BRANCHTABLE,
    'A reminder: DNA',
    'DNA has four bases. A pairs with T, and C pairs with G.',
    jump('Back to the lesson', LESSON_NEXTPAGE),
  ),
  page(103, LESSON_PAGE_ENDOFBRANCH, 'End of the reminder', '', jump('', 101)),
  page(
    104,
    LESSON_PAGE_MULTICHOICE,
    'Where it starts',
    'Where is a gene transcribed?',
    wrong('At a ribosome', 'Ribosomes read the copy; they do not make it.'),
    right('In the nucleus', 'Yes: the DNA stays where it is.'),
    wrong('In the cell membrane'),
  ),
  {
    ...page(
      105,
      LESSON_PAGE_MULTICHOICE,
      'The letters of RNA',
      'Which of these bases occur in RNA?',
      right('Adenine'),
      wrong('Thymine', 'Only DNA has thymine.'),
      right('Uracil', 'Uracil takes the place of thymine.'),
    ),
    qoption: 1,
  },
  page(106, LESSON_PAGE_CLUSTER, 'Codons', '', jump('', LESSON_CLUSTERJUMP)),
  page(
    107,
    LESSON_PAGE_NUMERICAL,
    'Codons',
    'How many bases make one codon?',
    right('3', 'Three bases give 64 combinations.', 109),
    wrong('1:2', 'Too few to name twenty amino acids.'),
  ),
  page(
    108,
    LESSON_PAGE_NUMERICAL,
    'Amino acids',
    'How many amino acids does the genetic code name?',
    right('20', '', 109),
  ),
  page(109, LESSON_PAGE_ENDOFCLUSTER, 'End of the codons', '', jump('', LESSON_NEXTPAGE)),
  page(
    110,
    LESSON_PAGE_BRANCHTABLE,
    'Translation',
    'Outside the nucleus the copy is read codon by codon, and each codon adds one amino acid to a growing chain.',
    jump('Next', LESSON_NEXTPAGE),
  ),
  page(
    111,
    LESSON_PAGE_SHORTANSWER,
    'The builder',
    'Which part of the cell joins the amino acids?',
    right('*ribosome'),
    right('*ribosomes'),
  ),
  page(
    112,
    LESSON_PAGE_MATCHING,
    'Three kinds of RNA',
    'Match each kind of RNA with its job.',
    right('All three are right.'),
    wrong('At least one is mixed up.'),
    wrong('mRNA', 'Carries the message'),
    wrong('tRNA', 'Brings amino acids'),
    wrong('rRNA', 'Forms the ribosome'),
  ),
  page(
    113,
    LESSON_PAGE_TRUEFALSE,
    'Mutations',
    'Every change of one base changes the protein.',
    wrong('True', 'Several codons can mean the same amino acid.'),
    right('False'),
  ),
  page(
    114,
    LESSON_PAGE_ESSAY,
    'In your own words',
    'Why might a cell work from copies, and not from the gene itself?',
    right('', '', LESSON_EOL),
  ),
]

/**
 * Goes straight through by the order of the list. The seed allows one try for each question, so a
 * wrong answer moves on although `wrong` points to the same page. The last question lists only its
 * right answer, so any other number has no response of its own.
 */
export const microscopeLicence = (): Page[] => [
  page(
    201,
    LESSON_PAGE_BRANCHTABLE,
    'Before you start',
    'Two questions, one try each. The linked picture in the menu names the parts.',
    jump('I am ready', LESSON_NEXTPAGE),
  ),
  page(
    202,
    LESSON_PAGE_TRUEFALSE,
    'Focusing',
    'You begin with the weakest objective.',
    right('True'),
    wrong('False'),
  ),
  page(
    203,
    LESSON_PAGE_NUMERICAL,
    'Magnification',
    'The eyepiece magnifies 10 times, the objective 40 times. How much is that together?',
    right('400'),
  ),
]
