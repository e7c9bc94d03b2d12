/*
 * Builds the talk between users 3 and 4 under one submission, for the site's initial state. The
 * entries share one target, and their place in the array gives both id and time, so they must stay
 * in the order of the conversation.
 */
import { day } from './dates.ts'

/** A comment on an item of an activity, such as a submission or a database entry. */
export interface Comment {
  id: number
  cmid: number
  component: string
  area: string
  itemid: number
  userid: number
  content: string
  timecreated: number
}

declare module '../state.ts' {
  interface SiteState {
    comments: Comment[]
  }
}

const mayasDrawing = {
  cmid: 115,
  component: 'assignsubmission_comments',
  area: 'submission_comments',
  itemid: 1,
}

/**
 * The last entry has index 2, so it gets id 3 and a time 55,000 + 4,690 = 59,690 seconds past
 * day(-4).
 */
export const makeComments = (): Comment[] =>
  [
    { userid: 3, content: 'Is pencil all right, or should I go over it in ink?' },
    {
      userid: 4,
      content: 'Pencil is just right. Keep the label lines straight, and do not shade.',
    },
    { userid: 3, content: 'Thank you! I could not find the vacuole at first, but it is in now.' },
  ].map((comment, index) => ({
    ...mayasDrawing,
    ...comment,
    id: index + 1,
    timecreated: day(index - 6) + 55_000 + index * 2_345,
  }))
