/*
 * Runs `sendOnce` against a pretended site held in `posts`, and checks that a retry neither
 * doubles a post nor mistakes another one for it. A test calls `post` with a key, a text and a
 * fate that says how the attempt ends; a second call with the same key and text usually plays the
 * retry. Since ids count up from 1, the id that comes back tells whether something new was sent or
 * an earlier post was found. The helpers share `posts`, `waiting` and `isFailing`, which are set
 * anew before each test.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { Refusal, SiteFault } from '@/core/util/refusal'
import { setUpActivityTests } from '@/testing/activity'
import { essay, type EssaySync } from '../testing'
import { isSince, markOf, type Mark } from './look-alikes'

const app = setUpActivityTests([essay])
const sync = () => app.qx.$qxInjector.get('$qxaModEssaySync') as EssaySync

/** The posts on a pretended site. Its clock is wrong: it shows the number of posts. */
let posts: { id: number; created: number; text: string }[]
/** The works that have a waiting record. */
let waiting: Set<string>
/** Whether the pretended site fails to list its posts. */
let isFailing: boolean

beforeEach(() => {
  posts = []
  waiting = new Set()
  isFailing = false
})

async function list() {
  if (isFailing) throw new SiteFault('Error reading from database')
  return posts
}

/**
 * The object is built before the push, so the first post gets id 1 but `created` 0. The length
 * afterwards equals the new id.
 */
function arrive(text: string) {
  posts.push({ id: posts.length + 1, created: posts.length, text })
  return posts.length
}

/**
 * Where an attempt ends: "has a file cut" fails in `prepare`, before the attempt is noted; "is
 * cut" and "is refused" fail in `send` without a post; "loses its answer" fails once the post is
 * on the site.
 */
type Fate = 'arrives' | 'is cut' | 'loses its answer' | 'is refused' | 'has a file cut'

function post(key: string, text: string, fate: Fate = 'arrives') {
  return sync().sendOnce({
    key,
    version: text,
    readMark: async () => markOf(await list()),
    async prepare() {
      if (fate === 'has a file cut') throw 'No connection'
    },
    async send() {
      if (fate === 'is cut') throw 'No connection'
      // A `Refusal` makes the sender take back its note. The plain string of a cut leaves the
      // outcome open, so the note stays.
      if (fate === 'is refused') throw new Refusal('Closed')
      const id = arrive(text)
      return fate === 'arrives' ? id : Promise.reject('No connection')
    },
    // Newest first. Ignores some differences, as a search that ignores markup does.
    findSent: async (version: string, mark?: Mark) =>
      (await list())
        .filter((each) => mark && isSince(mark, each) && looksLike(each.text, version))
        .map(({ id }) => id)
        .reverse(),
    isWaiting: async () => waiting.has(key),
  })
}

const looksLike = (a: string, b: string) => a.toLowerCase() === b.toLowerCase()

const texts = () => posts.map(({ text }) => text)

// The fate applies to the second of three equal posts. The first is settled, so the search must
// not return its id 1. If the second arrives, the third is new work with id 3; otherwise the third
// call ends with id 2, whether found or sent.
test.each<[Fate, string[]]>([
  ['arrives', ['Hi', 'Hi', 'Hi']],
  ['is cut', ['Hi', 'Hi']],
  ['loses its answer', ['Hi', 'Hi']],
  ['has a file cut', ['Hi', 'Hi']],
  ['is refused', ['Hi', 'Hi']],
])('a post after one of the same words, when its first attempt %s', async (fate, expected) => {
  await post('reply', 'Hi')
  await post('reply', 'Hi', fate).catch(() => {})
  expect(await post('reply', 'Hi')).toBe(expected.length)
  expect(texts()).toEqual(expected)
})

test.each([-1, 1])(
  'a clock that is off by %i days neither doubles nor drops a post',
  async (days) => {
    arrive('Hi')
    vi.spyOn(Date, 'now').mockReturnValue(Date.now() + days * 86_400_000)
    await expect(post('a', 'Hi', 'loses its answer')).rejects.toBeDefined()
    // Post 1 was there before the first attempt, so the retry has to find 2.
    expect(await post('a', 'Hi')).toBe(2)
    await expect(post('b', 'Hi', 'is cut')).rejects.toBeDefined()
    expect(await post('b', 'Hi')).toBe(3)
  },
)

test('a site that fails to list its posts gets a new one, but no second try before it lists them', async () => {
  // Matches the site's time to `created`, as the mark is made from that time when listing fails.
  // The old post has 0, the clock then reads 1, and the post of "a" gets 1.
  vi.spyOn(app.qx.$qxWS, 'getSiteTime').mockImplementation(() => posts.length)
  arrive('Hi')
  isFailing = true
  await expect(post('a', 'Hi', 'loses its answer')).rejects.toBe('No connection')
  // The search fails before `send` is reached, so the unknown outcome of the first try cannot lead
  // to a double.
  await expect(post('a', 'Hi')).rejects.toThrow('Error reading')
  isFailing = false
  expect(await post('a', 'Hi')).toBe(2)
  isFailing = true
  await expect(post('b', 'Hi', 'is cut')).rejects.toBe('No connection')
  isFailing = false
  expect(await post('b', 'Hi')).toBe(3)
})

test('a post is sent although the disk has no room for a note of it', async () => {
  const database = await app.qx.$qxSitesManager.getSiteDb(app.qx.$qxSite.getId() ?? '')
  const isFull = new DOMException('The disk is full.', 'QuotaExceededError')
  // Noted while the disk still has room, unlike the attempts of "a" below.
  await expect(post('b', 'Hello', 'is cut')).rejects.toBe('No connection')
  vi.spyOn(database, 'insert').mockRejectedValue(isFull)
  vi.spyOn(database, 'modify').mockRejectedValue(isFull)
  expect(await post('a', 'Hi')).toBe(1)
  expect(await post('a', 'Hi')).toBe(2)
  expect(await post('b', 'Hello')).toBe(3)
})

test('a waiting post whose answer is lost is not repeated on a full disk', async () => {
  const database = await app.qx.$qxSitesManager.getSiteDb(app.qx.$qxSite.getId() ?? '')
  const isFull = new DOMException('The disk is full.', 'QuotaExceededError')
  vi.spyOn(database, 'insert').mockRejectedValue(isFull)
  waiting.add('a')
  await expect(post('a', 'Hi', 'loses its answer')).rejects.toBeDefined()
  expect(await post('a', 'Hi')).toBe(1)
  expect(texts()).toEqual(['Hi'])
})

test('of two posts of the same words one cannot pass for the other, even at the same time', async () => {
  await expect(post('a', 'Hi', 'is cut')).rejects.toBeDefined()
  await expect(post('b', 'Hi', 'loses its answer')).rejects.toBeDefined()
  // The searches take an exclusive lock in turn, and an id claimed by one key is withheld from the
  // others. Which key gets which id is left open, hence the sorting.
  const ids = await Promise.all([post('a', 'Hi'), post('b', 'Hi'), post('c', 'Hi')])
  expect(ids.toSorted()).toEqual([1, 2, 3])
})

test('a waiting post is not repeated after a crash, but later ones of the same key are sent', async () => {
  waiting.add('a')
  await post('a', 'Hi')
  // As if the application had ended before it removed the record.
  expect(await post('a', 'Hi')).toBe(1)
  // Without a waiting record, a note that has an answer counts as finished work, so the same key
  // and words are sent as a new post.
  waiting.clear()
  expect(await post('a', 'Hi')).toBe(2)
})

test('a refused edit leaves the note of an earlier attempt', async () => {
  await expect(post('a', 'Hi', 'loses its answer')).rejects.toBeDefined()
  await expect(post('a', 'Hello', 'is refused')).rejects.toThrow('Closed')
  expect(await post('a', 'Hi')).toBe(1)
})

test('an edit that looks the same on the site is sent, but only once', async () => {
  await expect(post('a', 'Hi', 'loses its answer')).rejects.toBeDefined()
  await expect(post('a', 'HI', 'loses its answer')).rejects.toBeDefined()
  // Both versions match both posts. Ids are given out in the order of sending: "Hi" takes 1, which
  // leaves 2 for "HI".
  expect(await post('a', 'HI')).toBe(2)
  expect(texts()).toEqual(['Hi', 'HI'])
})

test('an edit that has arrived is not taken for an earlier version that never did', async () => {
  await expect(post('a', 'Hi', 'is cut')).rejects.toBeDefined()
  await expect(post('a', 'HI', 'loses its answer')).rejects.toBeDefined()
  // The second call's search marked "Hi" as missing, so "HI" is served first and gets post 1.
  expect(await post('a', 'HI')).toBe(1)
  expect(texts()).toEqual(['HI'])
})

test('a note of the earlier format never passes older work for its own', async () => {
  arrive('Hi')
  const { component } = sync()
  const database = await app.qx.$qxSitesManager.getSiteDb()
  const note = { component, id: 'unconfirmed#a', time: Date.now(), versions: ['Hi'], newer: ['Hi'] }
  await database.insert('sync', note)
  expect(await post('a', 'Hi')).toBe(2)
})

test('the note of an attempt that nobody repeats is forgotten after a day, not when the clock is set', async () => {
  await expect(post('a', 'Hi', 'is cut')).rejects.toBeDefined()
  await sync().syncAll()
  expect(await sync().isUnconfirmed('a')).toBe(true)
  // An hour more than the 24 for which notes are kept. The cutoff uses the earlier of `now` and
  // `steadyNow`, so moving `now` alone removes nothing.
  const dayLater = Date.now() + 25 * 3_600_000
  vi.spyOn(app.qx.$qxClock, 'now').mockReturnValue(dayLater)
  await sync().syncAll()
  expect(await sync().isUnconfirmed('a')).toBe(true)
  vi.spyOn(app.qx.$qxClock, 'steadyNow').mockReturnValue(dayLater)
  await sync().syncAll()
  expect(await sync().isUnconfirmed('a')).toBe(false)
})
