/*
 * Supplies the announcements of three news forums, one list for each. None of the posts has
 * replies, so a discussion's age is simply that of its first post.
 */
import { amara, helen, post, ruth, type SampleDiscussion } from './sample.ts'

/**
 * The key under pictures must equal the file name in the message, because the image is looked up
 * among the pictures of that post.
 */
export const collegeNews: SampleDiscussion[] = [
  {
    subject: 'Open day: guides wanted',
    first: {
      ...post(
        ruth,
        20,
        'We expect two hundred visitors on the first Saturday of next month, and need twelve ' +
          'students to show them round. Lunch is on us. Sign up at the office.\n' +
          '<img src="@@PLUGINFILE@@/college.jpg" alt="The house by the pond" width="600">',
      ),
      pictures: { 'college.jpg': { asset: 'college.jpg' } },
    },
  },
  {
    subject: 'The library stays open until eight',
    first: post(
      ruth,
      120,
      'Monday to Thursday, until the exams are over. Tea is allowed upstairs.',
    ),
  },
  {
    subject: 'The footbridge is open again',
    first: post(ruth, 400, 'The new planks are in. Please still push your bicycle across.'),
  },
]

/**
 * The pin puts the welcome, 1000 hours old, above the newer note about boots.
 */
export const biologyNews: SampleDiscussion[] = [
  {
    subject: 'Bring boots on Monday',
    first: post(
      amara,
      18,
      'The bank is very muddy after the rain. We meet at the jetty, not in 204.',
    ),
  },
  {
    subject: 'Welcome to biology',
    pinned: true,
    first: post(
      amara,
      1000,
      'We start with one cell and finish with a whole pond. All you need is a pencil and questions.\n' +
        'My door is open on Thursdays.',
    ),
  },
]

/**
 * A single entry, so this forum shows a list of just one discussion.
 */
export const historyNews: SampleDiscussion[] = [
  {
    subject: 'Next week we meet in the archive',
    first: post(helen, 60, 'Side entrance of the town hall. Clean hands, and pencils only.'),
  },
]
