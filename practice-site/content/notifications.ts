/*
 * Builds the notifications of users 3 and 4, some read and some not. They are kept as samples
 * whose age is given in hours before now, so they look equally fresh whenever a site is made.
 * makeNotifications turns the ages into times, sorts everything by time and only then gives out
 * ids, so a higher id never belongs to an older notification.
 */
import { biologyId, historyId } from './courses.ts'
import { now } from './dates.ts'

export interface Notification {
  id: number
  useridto: number
  /** `siteSender` when no person sent it. */
  useridfrom: number
  /** Plain text. */
  text: string
  courseid?: number
  /** The page that it is about, below the site's address. */
  path?: string
  /** Seconds. */
  timecreated: number
  /**
   * Undefined while it is unread, unlike the timeread of a message, which is 0 then.
   */
  timeread?: number
}

declare module '../state.ts' {
  interface SiteState {
    notifications: Notification[]
  }
}

export const siteSender = -10

/** Notifications and private messages are marked read by one function, so their ids differ. */
export const firstNotificationId = 5_000_000

const [ruth, maya, amara, oliver, priya, helen] = [2, 3, 4, 5, 6, 9]

/**
 * The recipient is not part of a sample; sentTo adds it for a whole list.
 */
type Sample = [hoursAgo: number, from: number, text: string, courseid?: number, path?: string]

/**
 * Rows may stand in any order here, since the final sort goes by age.
 */
const unreadOfMaya: Sample[] = [
  [
    0.4,
    amara,
    'Your work for "Microscope practical" has been graded.\nThe feedback is in your grades.',
    biologyId,
    `/grade/report/user/index.php?id=${biologyId}`,
  ],
  [
    3,
    helen,
    'I have added "How to read an old map". Please read it before our next meeting.',
    historyId,
    '/mod/page/view.php?id=223',
  ],
  [
    20,
    oliver,
    'Oliver Grant posted in Introduction to Biology: Field notes',
    biologyId,
    '/mod/forum/discuss.php?d=1',
  ],
]

/**
 * Oldest first: the place in the list, counted from 1, is the number of the school week.
 */
const weeklyTopics = [
  'how small a cell is',
  'using the microscope',
  'staining an onion skin',
  'the cell membrane',
  'photosynthesis',
  'how cells divide',
  'what genes are made of',
  'family trees',
  'taking water samples',
]

/**
 * The weekly topics are reversed in a copy, so index 0 is the latest. 'Taking water samples' is
 * 168 + 2 = 170 hours old, and the reading beside it, 219 hours old, is for week 9 - 0 = 9. The
 * oldest reading is 9 * 168 + 51 = 1,563 hours old, still younger than the welcome at 1,800; with
 * eleven topics it would come before the welcome.
 */
const readOfMaya: Sample[] = [
  [
    30,
    siteSender,
    'The library closes at 16:00 this week.\nOpening hours: https://library.oakfield.example/hours',
  ],
  [52, priya, 'Priya Nair has added you as a contact.', undefined, `/user/profile.php?id=${priya}`],
  [
    75,
    amara,
    'A reminder: your drawing for "Draw what you see" is due soon.',
    biologyId,
    '/mod/assign/view.php?id=115',
  ],
  [
    120,
    helen,
    'Your work for "Source analysis" has been graded.',
    historyId,
    `/grade/report/user/index.php?id=${historyId}`,
  ],
  ...weeklyTopics.toReversed().flatMap((topic, weeksAgo): Sample[] => [
    [
      (weeksAgo + 1) * 168 + 2,
      amara,
      `This week in biology: ${topic}. The material is on the course page.`,
      biologyId,
      `/course/view.php?id=${biologyId}`,
    ],
    [
      (weeksAgo + 1) * 168 + 51,
      helen,
      `The reading for week ${weeklyTopics.length - weeksAgo} of "Europe after 1789" is online.`,
      historyId,
      `/course/view.php?id=${historyId}`,
    ],
  ]),
  [1800, ruth, 'Welcome to the new school year! Your courses are ready.', undefined, '/my/'],
]

const unreadOfAmara: Sample[] = [
  [
    2,
    maya,
    'Maya Lindqvist has updated her submission for "Draw what you see".',
    biologyId,
    '/mod/assign/view.php?id=115',
  ],
  [
    26,
    priya,
    'Priya Nair has enrolled in "Statistics with Real Data".',
    undefined,
    `/user/profile.php?id=${priya}`,
  ],
]

export function makeNotifications(): Notification[] {
  // Taken once, so that all ages count from the same moment.
  const seeded = now()
  const sentTo = (useridto: number, samples: Sample[], isRead = false) =>
    samples.map(([hoursAgo, useridfrom, text, courseid, path]) => {
      // Rounded because ages may be fractions of an hour, while times are whole seconds: 0.4 hours
      // become 1,440 seconds.
      const timecreated = seeded - Math.round(hoursAgo * 3600)
      // Read half an hour after it came. A read sample must therefore be at least 0.5 hours old,
      // or it would be read in the future.
      const timeread = isRead ? timecreated + 1800 : undefined
      return { useridto, useridfrom, text, courseid, path, timecreated, timeread }
    })
  // The ids run across both recipients. With 28 samples, the welcome gets 5,000,000 and the
  // newest, 0.4 hours old, 5,000,027, while the one for user 4 from two hours ago lies between
  // with 5,000,026.
  return [
    ...sentTo(maya, unreadOfMaya),
    ...sentTo(maya, readOfMaya, true),
    ...sentTo(amara, unreadOfAmara),
  ]
    .sort((a, b) => a.timecreated - b.timecreated)
    .map((notification, index) => ({ ...notification, id: firstNotificationId + index }))
}
