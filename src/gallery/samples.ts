/**
 * Makes sample data of any size for the gallery. A discussion is a tree of posts built by
 * recursion from the first post, with authors and messages repeating in turn. Sections are a flat
 * list whose modules carry nothing but ids.
 */
export interface Post {
  id: number
  author: string
  time: number
  subject?: string
  message: string
  isUnread: boolean
  replies: Post[]
}

const authors = ['Amara Okafor', 'Jonas Lindqvist', 'Mei Tanaka']
const messages = [
  '<p>Why does the onion skin show a nucleus only after staining? We saw <em>nothing</em> at first.</p>',
  '<p>It is almost as transparent as the cytoplasm. The iodine gives it contrast.</p>',
  '<p>Closing the diaphragm a little helped us, too.</p>',
]

/** A discussion in which every post has up to three replies. */
export function makeDiscussion(count: number, id = 0): Post {
  // With a count of 6, post 0 gets replies 1, 2 and 3, and post 1 gets 4 and 5. Each id has one
  // parent, and the filter ends the recursion.
  const replyIds = [1, 2, 3].map((offset) => 3 * id + offset).filter((reply) => reply < count)
  return {
    id,
    author: authors[id % 3],
    time: Date.now() / 1000 - (count - id) * 3600,
    subject: id ? undefined : 'Staining onion cells',
    message: messages[id % 3],
    isUnread: id === count - 1,
    replies: replyIds.map((reply) => makeDiscussion(count, reply)),
  }
}

/**
 * Module ids run on across sections: with 3 modules each, the second section has 4, 5 and 6.
 */
export function makeSections(count: number, modulesEach: number) {
  return Array.from({ length: count }, (_, section) => ({
    id: section + 1,
    modules: Array.from({ length: modulesEach }, (_, index) => ({
      id: section * modulesEach + index + 1,
    })),
  }))
}
