/*
 * Holds the sample threads of the forum with groups and read tracking. Between them they cover
 * nested replies, a pinned and a locked discussion, pictures, attachments and posts for one group
 * or for everybody. The post helper takes only text and replies, so files and pictures are added
 * by spreading its result into a new object. Ages count back from seeding, so a reply needs fewer
 * hours than the post that it answers.
 */
import { amara, jonas, leila, maya, noah, oliver, post, priya, tomas, wei } from './sample.ts'
import type { SampleDiscussion } from './sample.ts'

/**
 * These numbers are compared with the caller's own groups. A discussion below without a groupid is
 * for all participants.
 */
const [pondTeam, meadowTeam] = [1, 2]

/**
 * The nesting of the calls is the nesting of the replies, here up to four levels deep. Flattened,
 * the post from 5 hours ago comes before the one from 27 hours ago. Maya's read mark lies 24 hours
 * back, so she has three unread posts here: those from 5, 3 and 2 hours ago.
 */
const eggs = post(
  oliver,
  30,
  'North bank, by the fallen willow, yesterday at about four. A clear jelly as long as my finger, ' +
    'stuck to the underside of a lily leaf, with maybe sixty dots in it.\n' +
    '<img src="@@PLUGINFILE@@/pond.jpg" alt="The north bank of the pond" width="480">\n' +
    'Too early for frogs, surely?',
  post(
    leila,
    28,
    'Frogspawn comes in lumps and floats. If it is stuck to a leaf, my money is on snails.',
    post(
      oliver,
      26,
      'Sixty snails from one sausage? Poor lilies.',
      post(leila, 5, 'Most of them end up as somebody’s lunch. The lilies will cope.'),
    ),
  ),
  post(maya, 27, 'I have the microscope tomorrow. Can you bring a bit, in pond water, not tap?', {
    ...post(oliver, 3, 'The jar is on the window sill in 204. <b>The dots are turning!</b>'),
    files: { 'Egg count.csv': { text: 'leaf,clutch,eggs\n1,1,58\n1,2,41\n2,1,63\n' } },
  }),
  post(
    amara,
    2,
    'Leila is right: the great pond snail. Draw one egg every day this week, with a scale, and ' +
      'you will see the shell appear. Then back into the pond with them, please.',
  ),
)

/**
 * The eggs thread gets its picture here, under the same name that its message uses after the
 * placeholder; renaming one without the other breaks the image. Entries under files become
 * attachments instead and need no mention in the text. The order of this array does not decide the
 * order of the list, which follows pins and newest posts.
 */
export const fieldNotes: SampleDiscussion[] = [
  {
    subject: 'Whose eggs are these?',
    groupid: pondTeam,
    first: { ...eggs, pictures: { 'pond.jpg': { asset: 'pond.jpg' } } },
  },
  {
    subject: 'How to write a field note',
    pinned: true,
    first: {
      ...post(
        amara,
        340,
        'A good note answers four questions: <b>what</b>, <b>where</b>, <b>when</b> and ' +
          '<b>how many</b>. Write what you saw first, and what you think it was second.\n' +
          'The sheet is attached. Use a pencil: ink runs in the rain.',
        post(
          tomas,
          320,
          'Does a photo count, or must we draw?',
          post(amara, 316, 'Take the photo, but draw as well. You only count legs when you draw.'),
        ),
      ),
      files: {
        'Field sheet.pdf': { pdf: ['Field sheet', 'What?', 'Where?', 'When?', 'How many?'] },
      },
    },
  },
  {
    subject: 'Heron on the jetty',
    groupid: pondTeam,
    first: post(
      tomas,
      52,
      'It stood there for twenty minutes before first lesson and caught two fish. That may be why ' +
        'we counted fewer sticklebacks this week.',
      post(maya, 50, 'Or they have gone deeper. The water was three degrees colder on Monday.'),
      post(oliver, 9, 'It was back this morning. I am calling it Gerald.'),
    ),
  },
  {
    subject: 'Water temperatures, week 2',
    groupid: pondTeam,
    first: post(
      maya,
      75,
      'At the jetty, always at 8:15. Surface: 9.5, 8.0 and 6.5 °C. At one metre: 8.5, 8.5 and ' +
        '8.0 °C. The deep water hardly notices the weather.',
    ),
  },
  {
    subject: 'Coach seats for the first field day',
    locked: true,
    first: post(
      amara,
      290,
      'Tell me here by Thursday if you need a seat. We leave at 8:30 sharp.',
      post(priya, 288, 'One for me, please. At the front if possible.'),
      post(noah, 270, 'I will cycle and meet you at the gate.'),
      post(amara, 240, 'The list has gone to the driver, so I am closing this.'),
    ),
  },
  {
    subject: 'What is eating this leaf?',
    groupid: meadowTeam,
    first: {
      ...post(
        priya,
        46,
        'From the hedge behind square 4. Pale winding lines, but no holes and nobody at home.',
        post(wei, 44, 'Hold it against the light. A leaf miner lives <i>inside</i> the leaf.'),
        post(jonas, 20, 'Found one! The tunnel gets wider as it grows.'),
      ),
      files: { 'leaf.jpg': { asset: 'leaf.jpg' } },
    },
  },
]
