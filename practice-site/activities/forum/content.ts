/*
 * Defines the forum records and fills the state with six forums and their sample threads.
 * seedForums empties both lists, then adds each module, its forum record and its discussions in
 * turn. Sample posts form a tree through their replies; addDiscussion flattens that tree into one
 * list in which each post names its parent. Ages in hours become timestamps at seeding time, so
 * the samples look equally recent whenever the site starts.
 */
import { allParticipants } from '../../../src/addons/mod/forum/wire.ts'
import { nextId } from '../../records.ts'
import type { CourseModule, SiteState } from '../../state.ts'
import { addFiles, addModule } from '../seed.ts'
import { debate } from './samples/debate.ts'
import { fieldNotes } from './samples/field-notes.ts'
import { biologyNews, collegeNews, historyNews } from './samples/news.ts'
import type { SampleDiscussion, SamplePost } from './samples/sample.ts'

export interface Forum {
  /** The module's `instance`. */
  id: number
  type: 'general' | 'news' | 'single'
  istracked: boolean
  maxattachments: number
  maxbytes: number
}

export interface Post {
  id: number
  /** 0 for the first post of its discussion. */
  parent: number
  userid: number
  created: number
  subject: string
  message: string
}

export interface Discussion {
  id: number
  forumid: number
  groupid: number
  pinned?: boolean
  locked?: boolean
  /** The first post comes first. */
  posts: Post[]
  /** When each user last read it, by user id. */
  readUntil: Record<number, number>
}

/**
 * Declaration merging adds the two lists to the shared state type. It has no effect at run time.
 */
declare module '../../state.ts' {
  interface ActivityRecords {
    forums: Forum[]
    discussions: Discussion[]
  }
}

export const nextDiscussionId = ({ discussions }: SiteState) => nextId(discussions)

/**
 * Looks through the posts of all discussions, because replies and file areas refer to a post by
 * its id alone, without naming its discussion.
 */
export const nextPostId = ({ discussions }: SiteState) =>
  nextId(discussions.flatMap(({ posts }) => posts))

const hoursAgo = (hours: number) => Math.round(Date.now() / 1000 - hours * 3600)

type Details = Pick<CourseModule, 'id' | 'section' | 'name' | 'instance'> & Partial<CourseModule>

export function seedForums(state: SiteState) {
  // Both lists must exist before the first addForum, which pushes to them and derives new ids from
  // them.
  state.forums = []
  state.discussions = []

  function addForum(details: Details, samples: SampleDiscussion[], settings: Partial<Forum> = {}) {
    const module = addModule(state, { modname: 'forum', ...details })
    // The defaults allow five files of 10,485,760 bytes. The settings are spread last in the
    // record below, so a forum can override the type, tracking or limits.
    const limits = { maxattachments: 5, maxbytes: 10 * 1024 * 1024 }
    const id = module.instance
    state.forums.push({ id, type: 'general', istracked: false, ...limits, ...settings })
    for (const sample of samples) addDiscussion(state, module, sample)
  }

  addForum(
    {
      id: 131,
      section: 13,
      instance: 2,
      name: 'Field notes',
      groupmode: 1,
      intro: '<p>What did you see, where, and when?</p>',
    },
    fieldNotes,
    { istracked: true },
  )
  addForum(
    {
      id: 101,
      section: 10,
      instance: 1,
      name: 'Announcements',
      intro: '<p>News from your teacher.</p>',
    },
    biologyNews,
    { type: 'news' },
  )
  addForum({ id: 1, section: 1, instance: 3, name: 'College news' }, collegeNews, { type: 'news' })
  addForum({ id: 201, section: 20, instance: 4, name: 'Announcements' }, historyNews, {
    type: 'news',
  })
  addForum(
    {
      id: 212,
      section: 21,
      instance: 5,
      name: 'Would you have signed?',
      intro: '<p>Take a side and give one reason.</p>',
    },
    debate,
  )
  // Has no samples, so it shows how a forum without discussions is handled.
  addForum(
    {
      id: 139,
      section: 13,
      instance: 6,
      name: 'Borrow and lend',
      groupmode: 2,
      intro: '<p>Boots, nets, magnifiers: ask before you buy.</p>',
    },
    [],
  )
}

/** Maya has read all that is older than a day. */
function addDiscussion(state: SiteState, module: CourseModule, sample: SampleDiscussion) {
  const { subject, first, groupid = allParticipants, pinned, locked } = sample
  // The same array goes into the state and is filled afterwards. nextPostId therefore already
  // counts the posts of this discussion; if it were pushed only at the end, its posts could share
  // an id.
  const posts: Post[] = []
  const readUntil = { 3: hoursAgo(24) }
  const id = nextDiscussionId(state)
  state.discussions.push({
    id,
    forumid: module.instance,
    groupid,
    pinned,
    locked,
    posts,
    readUntil,
  })

  // Adds a post before its replies, branch by branch. The first post thus stays at index 0, where
  // describeDiscussion expects it, but the rest of the list is not in order of time.
  function addPost({ userid, hours, message, pictures, files, replies }: SamplePost, parent = 0) {
    const id = nextPostId(state)
    const title = parent ? `Re: ${subject}` : subject
    posts.push({ id, parent, userid, created: hoursAgo(hours), subject: title, message })
    addFiles(state, module, `post/${id}`, pictures ?? {})
    addFiles(state, module, `attachment/${id}`, files ?? {})
    for (const reply of replies) addPost(reply, id)
  }
  addPost(first)
}
