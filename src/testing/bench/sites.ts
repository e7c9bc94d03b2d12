/*
 * Measures how a site serves repeated reads: their time against bare IndexedDB, the requests that
 * parallel reads send, and the reads that wait for a timeout. The functions share one site and
 * swap the transport of the same services, so they must run one after another.
 */
import { core } from '@/core'
import type { RawRequest } from '@/core/http'
import { getCacheId, qxCoreWSCacheStore } from '@/core/sites/calls/response-cache'
import { qxWSTimeout } from '@/core/sites/calls/web-services'
import type { SiteInfo } from '@/core/sites/types'
import { bootForTest } from '../boot'
import { compareTimes } from './measure'

const contents = 'core_course_get_contents'
const reads = 300

const sections = Array.from({ length: 12 }, (_, id) => ({
  id,
  name: `Topic ${id}`,
  summary: '<p>What this topic is about.</p>',
  modules: Array.from({ length: 6 }, (_, module) => ({ id: module, modname: 'forum', visible: 1 })),
}))

const infos = {
  userid: 2,
  // As many as a real site offers.
  functions: [...Array.from({ length: 400 }, (_, i) => `core_other_${i}`), contents].map(
    (name) => ({ name }),
  ),
} as SiteInfo

const qx = bootForTest({ modules: core })
const site = qx.$qxSitesFactory.makeSite('bench', 'http://site.test', 'token', infos)
await Promise.all([qx.$qxApp.ready(), qx.$qxLang.start()])

/**
 * The first read stores the answer, so the timed reads can come from the cache. A miss would cost
 * the stub's 20 ms, and 300 misses in a row about 6 s.
 */
export async function compareCachedReads(): Promise<number> {
  answerWithSections()
  const params = { courseid: 1 }
  await site.read(contents, params)
  const id = getCacheId(contents, params)
  const database = await openBare()
  const ratio = await compareTimes(
    () => repeat(() => site.read(contents, params)),
    () => repeat(() => bareRead(database, id)),
  )
  // A connection left open would hold up a later upgrade or deletion of the database.
  database.close()
  return ratio
}

/**
 * For 5 parallel reads the result is 1 if they share a request and 5 if each sends its own.
 * Invalidating first keeps an answer from an earlier run from counting as fresh.
 */
export async function countRequests(parallelReads: number): Promise<number> {
  const sent = answerWithSections()
  await site.invalidateWsCache()
  await Promise.all(
    Array.from({ length: parallelReads }, () => site.read(contents, { courseid: 2 })),
  )
  return sent.length
}

/** Reads cached answers of a site that no longer responds, and counts the reads that wait for its timeout. */
export async function countTimeouts(courses: number): Promise<number> {
  const ids = Array.from({ length: courses }, (_, index) => index + 1)
  answerWithSections()
  for (const courseid of ids) await site.read(contents, { courseid })
  await site.invalidateWsCache()
  // Replaced only after the cache is filled: from here on each request ends with status 0 once its
  // own timeout has passed.
  qx.$qxHttp.transport.send = ({ timeout }) =>
    new Promise((resolve) => {
      const noAnswer = { status: 0, statusText: '', headers: {}, body: '' }
      setTimeout(() => resolve(noAnswer), timeout)
    })
  let timeouts = 0
  for (const courseid of ids) {
    const start = performance.now()
    await site.read(contents, { courseid })
    // Half the timeout separates the two cases with a margin: a read from the cache ends far
    // sooner, one that waited lasts about the whole timeout.
    if (performance.now() - start >= qxWSTimeout / 2) timeouts++
  }
  return timeouts
}

/** Stubs the transport with a site that answers after a delay. Returns the requests to the site. */
function answerWithSections(): RawRequest[] {
  const sent: RawRequest[] = []
  qx.$qxHttp.transport = {
    send: async (request) => {
      if (request.url.startsWith(site.getURL())) sent.push(request)
      await new Promise((resolve) => setTimeout(resolve, 20))
      return { status: 200, statusText: '', headers: {}, body: JSON.stringify(sections) }
    },
    sendSync: () => ({ status: 0, statusText: '', headers: {}, body: '' }),
  }
  return sent
}

async function repeat(read: () => Promise<unknown>): Promise<void> {
  for (let i = 0; i < reads; i++) await read()
}

function openBare(): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    // Without a version this opens the database as it stands. It must exist by then: otherwise an
    // empty one would be created, and `bareRead` would throw for want of the store.
    const request = indexedDB.open('Site-bench')
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(request.error)
  })
}

function bareRead(database: IDBDatabase, id: string): Promise<unknown> {
  return new Promise((resolve, reject) => {
    const request = database.transaction(qxCoreWSCacheStore).objectStore(qxCoreWSCacheStore).get(id)
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(request.error)
  })
}
