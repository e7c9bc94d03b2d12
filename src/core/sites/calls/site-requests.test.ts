/*
 * Runs a signed-in student's calls through the app's services against a practice site, and checks
 * what comes back, what is cached and how many requests went out. The tests change the practice
 * site's data, give it faults or hold an answer back, and compare what a read returns with the log
 * of requests. A fresh cached answer would hide all that, so a test that needs a request first
 * lets time pass, invalidates a key or reads with `getFromCache: 0`. Site, services and sign-in
 * are made anew before each test and spies are undone after it, so faked clocks and counts do not
 * carry over.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { core } from '@/core'
import { emulator } from '@/core/components/emulator'
import {
  qxCoreEventNewerAnswer,
  qxCoreEventPasswordChangeForced,
  qxCoreEventSessionExpired,
  qxCoreEventSiteBack,
  qxCoreEventSitePolicyNotAgreed,
  qxCoreEventUserDeleted,
  qxCoreEventUserNotFullySetup,
} from '@/core/events'
import { isRefusal, toWriteFailure } from '@/core/util/failures'
import { bootForTest } from '@/testing/boot'
import { waitLimit } from '@/testing/limits'
import { openPracticeSite, type PracticeSite } from '@/testing/practice-site'
import { signIn } from '@/testing/signed-in'
import type { Site } from '../site'
import type { PreSets } from '../types'
import { qxCoreEventAnswersInvalidated } from './invalidations'
import { tick } from './logical-clock'

const groupsOf = 'core_group_get_course_user_groups'

let qx: Services
let practice: PracticeSite
let site: Site

beforeEach(async () => {
  practice = await openPracticeSite()
  qx = bootForTest({ modules: [...core, emulator] })
  // Uploads need the file system, and some tests translate before any call has waited for the texts.
  await Promise.all([qx.$qxApp.ready(), qx.$qxLang.start()])
  site = await signIn(qx, 'student', practice)
})

afterEach(() => {
  vi.restoreAllMocks()
})

/**
 * Changes just what the app believes about its connection; the practice site is not told.
 */
function goOffline() {
  vi.spyOn(qx.$qxApp, 'isOnline').mockReturnValue(false)
}

/** From now on what is in the cache counts as expired. */
function letTimePass() {
  // The extra millisecond matters, since an entry with exactly nothing left of its lifetime still
  // counts as fresh. From here on `Date.now` stands still, and a further call adds another
  // lifetime to the faked time. `performance.now()` goes on, so the wait for a silent site is not
  // affected.
  const later = Date.now() + qx.qxCoreConfigConstants.cache_expiration_time + 1
  vi.spyOn(Date, 'now').mockReturnValue(later)
}

const readGroups = (courseid = 2, preSets?: PreSets) => site.read(groupsOf, { courseid }, preSets)

/** Holds back the next answer, which the site works out at once. Returns a function that lets it arrive. */
function delayAnswer(): () => void {
  const { transport } = qx.$qxHttp
  const arrival = Promise.withResolvers<void>()
  const send: typeof transport.send = async (request) => {
    // Puts the real transport back before sending, so this one request is held and later ones
    // pass. The answer is fetched before the wait, and so shows the site as it was before a test
    // changes it.
    qx.$qxHttp.transport = transport
    const answer = await transport.send(request)
    await arrival.promise
    return answer
  }
  qx.$qxHttp.transport = { ...transport, send }
  return arrival.resolve
}

const renameGroup = (name: string) => practice.change({ groups: { 1: { name } } })

async function uploadEssay(onProgress?: () => void) {
  await qx.$qxFS.writeFile('sites/uploads/essay.txt', 'My essay')
  const options = { fileKey: 'file', fileName: 'essay.txt' }
  return site.uploadFile('sites/uploads/essay.txt', options).onProgress(onProgress)
}

/**
 * Counts refused and held requests too, as they have reached the site. Reads served from the cache
 * or joined to another request leave the number alone.
 */
async function requestCount(): Promise<number> {
  return (await practice.requests(groupsOf)).length
}

test.each([{ message: 'Endpoint request timed out' }, { id: 'a1' }])(
  "a stranger's answer %j replaces neither the cached one nor the site information",
  async (body) => {
    const answer = await readGroups()
    letTimePass()
    // One fault has to meet both the read and the update of the site information, hence the
    // beginning of a name instead of `groupsOf`.
    await practice.fault({ on: 'core_', status: 200, body })
    expect(await readGroups()).toEqual(answer)
    await expect(qx.$qxSitesManager.updateSiteInfo(site.getId())).rejects.toBeDefined()
    goOffline()
    expect(await readGroups()).toEqual(answer)
    expect((await qx.$qxSitesManager.getSite()).getInfo()).toMatchObject({ username: 'student' })
  },
)

test('a record without the expected member is neither cached nor taken for a refusal', async () => {
  const read = (courseid: number) => readGroups(courseid)
  const answer = await read(2)
  letTimePass()
  await practice.fault({ on: groupsOf, status: 200, body: { request: { id: 'a1' } } })
  expect(await read(2)).toEqual(answer)
  // Course 3 was not read before, so nothing cached can stand in and the failure itself comes out.
  // Course 2 got its old answer under the same fault.
  const failure = await read(3).catch((reason) => reason)
  expect(failure).toBe(qx.$qxLang.instant('qx.core.errorinvalidresponse'))
  expect(isRefusal(failure)).toBe(false)
  goOffline()
  expect(await read(2)).toEqual(answer)
  await expect(read(3)).rejects.toBe(qx.$qxLang.instant('qx.core.networkerrormsg'))
})

test('asks the site once while the answer is fresh, and again when it has expired', async () => {
  const answer = await readGroups()
  expect(await readGroups()).toEqual(answer)
  expect(await requestCount()).toBe(1)
  letTimePass()
  await readGroups()
  expect(await requestCount()).toBe(2)
  // The device's clock is set back by a day, so the cached answer seems to come from the future.
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() - 86_400_000)
  // The entry now has a lifetime and a day left. `find` takes more than one lifetime as the sign
  // of a clock set back and does not call the entry fresh; otherwise it would serve a day too
  // long.
  await readGroups()
  expect(await requestCount()).toBe(3)
})

test('an old answer serves without a connection and when the site fails', async () => {
  const answer = await readGroups()
  letTimePass()
  await practice.fault({ on: groupsOf, status: 500 })
  expect(await readGroups()).toEqual(answer)
  // `getFromCache: 0` skips the cache before the request, but not after a failure. It takes
  // `emergencyCache: 0` as well to see the failure.
  expect(await readGroups(2, { getFromCache: 0 })).toEqual(answer)
  const failure = qx.$qxLang.instant('qx.core.serverconnection')
  await expect(readGroups(2, { getFromCache: 0, emergencyCache: 0 })).rejects.toBe(failure)

  goOffline()
  expect(await readGroups()).toEqual(answer)
  await expect(readGroups(3)).rejects.toBe(qx.$qxLang.instant('qx.core.networkerrormsg'))
  // A cached answer exists for this very call, yet a write must not be satisfied with it: the
  // caller would think that the site had done the work.
  await expect(site.write(groupsOf, { courseid: 2 })).rejects.toBeTruthy()
})

test('an answer that finds no room on the disk still takes the place of the one before', async () => {
  await readGroups()
  await practice.change({ groups: { 1: { name: 'Renamed' } } })
  const full = new DOMException('Full', 'QuotaExceededError')
  // Reading goes on working while `insert` fails, so the older answer stays in the database. The
  // newest is kept in memory, where the cache looks first; without that the next read would return
  // the old name.
  vi.spyOn(site.getDb(), 'insert').mockRejectedValue(full)
  const newest = await readGroups(2, { getFromCache: 0 })
  expect(await readGroups(2, { omitExpires: true })).toEqual(newest)
  letTimePass()
  await readGroups()
  expect(await requestCount()).toBe(3)
})

test('an old answer is noticed where a new one was asked for, and so is the end of the trouble', async () => {
  const back = vi.fn()
  qx.$qxEvents.on(qxCoreEventSiteBack, back)
  await readGroups(2, { cacheKey: 'groups' })
  letTimePass()
  await practice.fault({ on: groupsOf, status: 503 })
  const opened = tick()
  await readGroups(2, { cacheKey: 'groups' })
  // The old answer had merely expired. Its key was not invalidated after `opened`, so no new
  // answer was asked for and none counts as missed.
  expect(site.findMissed(opened)).toBeUndefined()

  const refreshed = tick()
  await site.invalidateWsCacheForKey('groups')
  await readGroups(2, { cacheKey: 'groups' })
  expect(site.findMissed(refreshed)).toMatchObject({ reason: undefined })

  await practice.clearFaults()
  await practice.fault({ on: groupsOf, refuse: { errorcode: 'left', message: 'You have left.' } })
  const refused = tick()
  await site.invalidateWsCacheForKey('groups')
  await readGroups(2, { cacheKey: 'groups' })
  expect(site.findMissed(refused)).toMatchObject({ reason: 'You have left.' })

  await practice.clearFaults()
  const repeated = tick()
  await site.invalidateWsCacheForKey('groups')
  await readGroups(2, { cacheKey: 'groups' })
  expect(site.findMissed(repeated)).toBeUndefined()
  await vi.waitFor(() => expect(back).toHaveBeenCalledExactlyOnceWith(site.getId()))

  goOffline()
  await site.invalidateWsCacheForKey('groups')
  // Without a connection an old answer is to be expected, so even a forced read of an invalidated
  // key does not count as missed.
  await readGroups(2, { cacheKey: 'groups', getFromCache: 0 })
  expect(site.findMissed(repeated)).toBeUndefined()
})

test('an old answer hides no error in the program', async () => {
  const answer = await readGroups()
  const error = new TypeError('x is undefined')
  // The cached answer is still fresh, so it takes `getFromCache: 0` to reach this call. A
  // `TypeError` is not the site's failure: the user gets the old answer, but the error has to
  // reach the log.
  vi.spyOn(qx.$qxWS, 'call').mockRejectedValue(error)
  const logged = vi.spyOn(console, 'error').mockReturnValue()
  expect(await readGroups(2, { getFromCache: 0 })).toEqual(answer)
  expect(logged).toHaveBeenCalledExactlyOnceWith(expect.any(String), error)
})

test('old answers serve as soon as the site is silent, and the newer ones are announced', async () => {
  const newer = vi.fn()
  qx.$qxEvents.on(qxCoreEventNewerAnswer, newer)
  await readGroups()
  // The order of the names matters. The second contains the first, so an old `Renamed` passes the
  // check for `Renamed again`, but not the other way round.
  for (const name of ['Renamed', 'Renamed again']) {
    letTimePass()
    await renameGroup(name)
    await practice.fault({ on: groupsOf, hold: true })
    const start = performance.now()
    const shown = await readGroups()
    for (let more = 0; more < 9; more++) expect(await readGroups()).toEqual(shown)
    // If each read waited for the site anew, they would take half a minute.
    expect(performance.now() - start).toBeLessThan(waitLimit)
    expect(JSON.stringify(shown)).not.toContain(name)
    newer.mockClear()
    await practice.clearFaults()
    await vi.waitFor(() => expect(newer).toHaveBeenCalled())
    expect(JSON.stringify(await readGroups())).toContain(name)
  }
})

test.each([
  { kind: 'a slow site', fault: { delay: 3000 } },
  { kind: 'one that asks for a short break', fault: { status: 429, retryAfter: 1, times: 1 } },
])('$kind is not a silent one', async ({ fault }) => {
  await readGroups()
  letTimePass()
  await renameGroup('Renamed')
  await practice.fault({ on: groupsOf, ...fault })
  // Leaves out the time that a busy machine adds, with which the site would count as silent.
  const now = performance.now.bind(performance)
  // Stops the clock 100 milliseconds short of `silentAfter`, at 3400 of 3500. The original has to
  // be bound before the spy replaces it, or the spy would call itself.
  const latest = now() + 3400
  vi.spyOn(performance, 'now').mockImplementation(() => Math.min(now(), latest))
  const names = await Promise.all([readGroups(), readGroups(2, { getFromCache: 0 })])
  expect(JSON.stringify(names).match(/Renamed/g)).toHaveLength(2)
})

test('expires answers by their key or the beginning of it, and still has them offline', async () => {
  // `forum1` is also the beginning of `forum12`, which tells the two ways of invalidating apart:
  // by key just course 2 is asked for again, by beginning courses 2 and 3, and `wiki1` neither
  // time.
  const kinds = { forum1: 2, forum12: 3, wiki1: 4 }
  const readAll = () =>
    Promise.all(Object.entries(kinds).map(([cacheKey, id]) => readGroups(id, { cacheKey })))
  const asked = async () => {
    const before = await requestCount()
    const answers = await readAll()
    return { count: (await requestCount()) - before, answers }
  }
  const { answers } = await asked()
  await site.invalidateWsCacheForKey('forum1')
  expect((await asked()).count).toBe(1)
  await site.invalidateWsCacheForKeyStartingWith('forum')
  expect((await asked()).count).toBe(2)
  await site.invalidateMultipleWsCacheForKey(['forum1', 'wiki1'])
  expect((await asked()).count).toBe(2)
  await site.invalidateWsCache()
  goOffline()
  // Invalidated entries stay in the database with an expiry of 0, so offline all three still
  // return their answers without a request.
  expect(await asked()).toEqual({ count: 0, answers })
})

test.each([
  ['its key', () => site.invalidateWsCacheForKey('groups:2')],
  ['the beginning of its key', () => site.invalidateWsCacheForKeyStartingWith('groups:')],
  ['everything', () => site.invalidateWsCache()],
])('an answer on its way counts as old once %s is invalidated', async (_, invalidate) => {
  const read = () => readGroups(2, { cacheKey: 'groups:2' })
  const deliver = delayAnswer()
  const early = read()
  await expect.poll(requestCount).toBe(1)
  await renameGroup('Renamed')
  await invalidate()
  deliver()
  // The caller still gets the answer it waited for. `save` finds the key invalidated after the
  // request began and stores the answer as expired, so the next read asks again.
  expect(JSON.stringify(await early)).not.toContain('Renamed')
  expect(JSON.stringify(await read())).toContain('Renamed')
})

test('an answer on its way counts as old once another window has invalidated its key', async () => {
  const otherWindow = bootForTest({ modules: [...core, emulator], isSecondWindow: true })
  const sameAccount = await otherWindow.$qxSitesManager.getSite(site.getId())
  const read = () => readGroups(2, { cacheKey: 'groups:2' })
  const deliver = delayAnswer()
  const early = read()
  await expect.poll(requestCount).toBe(1)
  await renameGroup('Renamed')
  // Listens before the other window invalidates, since the event could otherwise pass unheard. An
  // answer delivered before the event has arrived would be stored as fresh.
  const heard = new Promise((resolve) => qx.$qxEvents.on(qxCoreEventAnswersInvalidated, resolve))
  await sameAccount.invalidateWsCacheForKey('groups:2')
  await heard
  deliver()
  await early
  expect(JSON.stringify(await read())).toContain('Renamed')
})

test('after an invalidation no older request is joined, and its late answer replaces nothing', async () => {
  const read = () => readGroups(2, { cacheKey: 'groups:2' })
  const deliver = delayAnswer()
  const early = read()
  await expect.poll(requestCount).toBe(1)
  await renameGroup('Renamed')
  await site.invalidateWsCacheForKey('groups:2')
  // `delayAnswer` holds a single request, so this one goes through. It does not join the first,
  // which began before the invalidation.
  const current = await read()
  expect(JSON.stringify(current)).toContain('Renamed')
  deliver()
  // The late answer is overtaken by one whose request began later, so its caller gets the newer
  // one instead of the old name.
  expect(await early).toEqual(current)
  expect(await read()).toEqual(current)
  expect(await requestCount()).toBe(2)
})

test('finds an answer by its key when the parameters have changed', async () => {
  const answer = await readGroups(2, { cacheKey: 'groups' })
  const byKey = { cacheKey: 'groups', getCacheUsingCacheKey: 1 } as const
  expect(await readGroups(3, byKey)).toEqual(answer)
  expect(await requestCount()).toBe(1)
  await practice.fault({ on: groupsOf, status: 500 })
  const inNeed = { cacheKey: 'groups', getEmergencyCacheUsingCacheKey: 1 } as const
  expect(await readGroups(3, inNeed)).toEqual(answer)
  // The key by itself permits nothing. Without one of the two flags the lookup goes by the id,
  // which depends on the parameters, and course 3 has no entry.
  await expect(readGroups(3, { cacheKey: 'groups' })).rejects.toBeTruthy()
})

test('keeps only the newest answer under a key when asked to', async () => {
  const preSets = { cacheKey: 'groups', uniqueCacheKey: 1 } as const
  await readGroups(2, preSets)
  await readGroups(3, preSets)
  // The two courses have different ids, so without `uniqueCacheKey` both entries would stay.
  expect(await site.getDb().whereEqual('wscache', 'key', 'groups')).toHaveLength(1)
})

test('an editor never gets a text that was made for reading', async () => {
  await readGroups()
  // The first answer is fresh, yet this read makes a request of its own, with both settings sent
  // as strings. `saveToCache: 0` keeps the unfiltered text out of the cache.
  await readGroups(2, { filter: false, rewriteurls: false, saveToCache: 0 })
  const asked = await practice.requests(groupsOf)
  expect(asked.map(({ parameters }) => parameters)).toMatchObject([
    expect.not.objectContaining({ kelvrawsfilter: expect.anything() }),
    { kelvrawsfilter: 'false', kelvrawsrewriteurls: 'false' },
  ])
})

test('identical reads share a request and get their own copies; writes are never shared', async () => {
  // Long enough for the third read to find the first one under way.
  await practice.fault({ on: groupsOf, delay: 1000, times: 1 })
  const answers = await Promise.all([1, 2, 3].map(() => readGroups(2) as Promise<object>))
  // If the callers shared one object, this change would show in the other answers too. `share`
  // clones the answer when there is more than one caller.
  Object.assign(answers[0], { groups: 'changed' })
  expect(await requestCount()).toBe(1)
  expect(answers[1]).toEqual(answers[2])
  expect(answers[1]).not.toEqual(answers[0])

  await Promise.all([1, 2, 3].map(() => site.write(groupsOf, { courseid: 2 })))
  expect(await requestCount()).toBe(4)
})

test.each([
  ['invalidtoken', qxCoreEventSessionExpired, 'qx.core.lostconnection'],
  ['userdeleted', qxCoreEventUserDeleted, 'qx.core.userdeleted'],
  ['forcepasswordchangenotice', qxCoreEventPasswordChangeForced, 'qx.core.nopasswordchangeforced'],
  ['usernotfullysetup', qxCoreEventUserNotFullySetup, 'qx.core.usernotfullysetup'],
  ['sitepolicynotagreed', qxCoreEventSitePolicyNotAgreed, 'qx.login.sitepolicynotagreederror'],
] as const)('%s is announced, and no cached answer hides it', async (errorcode, event, text) => {
  await readGroups()
  const heard: unknown[] = []
  qx.$qxEvents.on(event, (data) => heard.push(data))
  await practice.fault({ on: groupsOf, refuse: { errorcode } })
  // A forced read that fails otherwise falls back on the cached answer. These refusals concern the
  // session or the account, so the user has to hear of them, once and for the right site.
  const failure = await readGroups(2, { getFromCache: 0 }).catch((reason) => reason)
  expect(failure).toBe(await qx.$qxLang.translate(text))
  expect(JSON.stringify(heard)).toContain(site.getId())
  expect(heard).toHaveLength(1)
})

test.each([
  ['the work', groupsOf, true],
  ['the whole account', '', false],
])('what a site says when it refuses %s', async (_, on, isVerdict) => {
  await practice.fault({ on, refuse: { errorcode: 'blocked', message: 'Blocked.' } })
  const failure = await site.write(groupsOf, { courseid: 2 }).catch((reason) => reason)
  // A read that is refused in the same words must not turn the failure of the write into a refusal.
  await readGroups().catch(ignore('read the groups'))
  // Both rows fail with the same words, so the text cannot tell them apart. Refusing this call is
  // a verdict on the work; refusing the whole account is not.
  expect(toWriteFailure(failure).wserror).toBe(isVerdict)
  expect(String(failure)).toBe('Blocked.')
})

test('a call that was on its way with an old token goes again with the new one', async () => {
  const heard = vi.fn()
  qx.$qxEvents.on(qxCoreEventSessionExpired, heard)
  await practice.expireTokens()
  await practice.fault({ on: groupsOf, hold: true })
  const reading = readGroups()
  // The answer to the old token is still held here. When it calls that token invalid, the site
  // object already has another one, so the call is repeated and no expiry is announced.
  site.setToken((await practice.signIn()).token)
  await practice.clearFaults()
  expect(await reading).toHaveProperty('groups')
  expect(heard).not.toHaveBeenCalled()
})

test.each([
  [{ refuse: { errorcode: 'invalidtoken' } }, 'qx.core.lostconnection', 1],
  [{ refuse: { errorcode: 'sitemaintenance' } }, 'qx.core.sitemaintenance', 0],
  [{ status: 503 }, 'qx.core.serverconnection', 0],
])('an upload that meets %j does not count as refused', async (fault, text, expiries) => {
  const heard = vi.fn()
  qx.$qxEvents.on(qxCoreEventSessionExpired, heard)
  await practice.fault({ on: 'upload.php', ...fault })
  const failure = await uploadEssay().catch((reason) => reason)
  expect(failure).toBe(qx.$qxLang.instant(text))
  expect(qx.$qxUtil.isWebServiceError(failure)).toBe(false)
  expect(heard).toHaveBeenCalledTimes(expiries)
})

test('an upload that was on its way with an old token goes again with the new one', async () => {
  await practice.expireTokens()
  const { token } = await practice.signIn()
  // The delay keeps the first attempt under way long enough for `onProgress` to set the new token;
  // `times: 1` spares the second attempt.
  await practice.fault({ on: 'upload.php', delay: 300, times: 1 })
  const upload = uploadEssay(() => site.setToken(token))
  expect(await upload).toMatchObject({ filename: 'essay.txt' })
  expect(await practice.requests('upload.php')).toHaveLength(2)
})

test('sends texts without emoji once the site has refused them', async () => {
  await practice.fault({ on: groupsOf, refuse: { errorcode: 'dmlwriteexception' }, times: 1 })
  const send = (text: string) => site.write(groupsOf, { courseid: 2, text }).catch((why) => why)
  expect(await send('Well done 👍')).toBe(qx.$qxLang.instant('qx.core.unicodenotsupported'))
  await send('Well done 👍')
  const texts = (await practice.requests(groupsOf)).map(
    ({ parameters }) => (parameters as { text: string }).text,
  )
  expect(texts).toEqual(['Well done 👍', 'Well done '])
  expect(await site.asSent({ texts: ['Well done 👍'] })).toEqual({ texts: ['Well done '] })
  // Nothing would be left of this text without its emoji, so it fails before a request is made:
  // the count below stays at 2.
  const failure = await send('👍')
  // With advice, the user can change the text, and the work is not discarded.
  expect(toWriteFailure(failure)).toMatchObject({ wserror: true, advice: expect.any(String) })
  expect(String(failure)).toBe(qx.$qxLang.instant('qx.core.unicodenotsupportedcleanerror'))
  expect(await requestCount()).toBe(2)

  const data = { courseid: 2, text: '👍' }
  await site.write(groupsOf, data, { mayEmptyTexts: true }).catch(() => {})
  expect((await practice.requests(groupsOf)).at(-1)?.parameters).toMatchObject({ text: '' })
})

test('one failure of a site that has shown emoji does not take them out of texts', async () => {
  await renameGroup('Newts 🦎')
  await readGroups()
  const fault = { on: groupsOf, refuse: { errorcode: 'dmlwriteexception' }, times: 1 }
  // `times: 1` uses the fault up, so each round sets it again. The emoji in the group's name has
  // shown that the site can store them, so it takes two failures to believe otherwise.
  const isKept = async () => {
    await practice.fault(fault)
    await site.write(groupsOf, { courseid: 2, text: '👍' }).catch(() => {})
    return (await site.asSent('👍')) === '👍'
  }
  expect([await isKept(), await isKept()]).toEqual([true, false])
})

test('still knows after a restart that the site refuses emoji, but asks it again some day', async () => {
  await practice.fault({ on: groupsOf, refuse: { errorcode: 'dmlwriteexception' }, times: 1 })
  await site.write(groupsOf, { courseid: 2, text: '👍' }).catch(() => {})
  // A new site object has to read what the first one stored. Storing may lag behind the write, so
  // the check below is repeated, with a new object each time.
  const restart = () => qx.$qxSitesFactory.makeSite(site.getId(), site.getURL())
  await vi.waitFor(async () => expect(await restart().asSent('Hi 👍')).toBe('Hi '))
  const later = Date.now() + 30 * 86_400_000
  // After 30 days the stored refusal no longer counts, so a site that has learned to store emoji
  // gets them again.
  vi.spyOn(Date, 'now').mockReturnValue(later)
  expect(await restart().asSent('Hi 👍')).toBe('Hi 👍')
})

test('shows what is cached while the site limits calls', async () => {
  const answer = await readGroups()
  letTimePass()
  await practice.fault({ on: groupsOf, status: 429, retryAfter: 20, times: 1 })
  expect(await readGroups()).toEqual(answer)
  // A break of 20 seconds makes the site count as silent, unlike the one second in the test of
  // slow sites.
  expect(qx.$qxWS.isSilent(site.getURL())).toBe(true)
})

test('calls a function under the name that the site offers, and none that it lacks', async () => {
  const functions = [{ name: 'local_mobile_core_course_search_courses' }]
  site.setInfo({ ...site.getInfo()!, functions })
  await site.write('core_course_search_courses').catch(() => {})
  expect(await practice.requests('local_mobile_core_course_search_courses')).toHaveLength(1)
  const missing = qx.$qxLang.instant('qx.core.wsfunctionnotavailable')
  await expect(readGroups()).rejects.toThrow(missing)
  await expect(site.write(groupsOf)).rejects.toThrow(missing)
  // A missing function is noticed from the site information, before anything is sent.
  expect(await requestCount()).toBe(0)
})

test('an answer that shuts the user out is asked for again', async () => {
  // Returns `true`, which says that the user is shut out but not from what. Such an answer does
  // not serve from the cache even while fresh, so a reopened group shows at the next read.
  const shutsOut = ({ groups }: { groups: { name: string }[] }) => groups[0].name === 'Closed'
  await renameGroup('Closed')
  const closed = await readGroups(2, { shutsOut })
  await renameGroup('Open')
  expect(await readGroups(2, { shutsOut })).not.toEqual(closed)
  await readGroups(2, { shutsOut })
  expect(await requestCount()).toBe(2)
})

test('one that names what is closed serves at once, and a change of that is announced', async () => {
  const newer = vi.fn()
  qx.$qxEvents.on(qxCoreEventNewerAnswer, newer)
  // Names what is closed instead of returning `true`. With a name, the cached answer serves at
  // once while a new one is fetched behind it, and a different result is announced as a newer
  // answer.
  const shutsOut = ({ groups }: { groups: { name: string }[] }) =>
    groups[0].name === 'Closed' ? 'Closed' : ''
  await renameGroup('Closed')
  const closed = await readGroups(2, { shutsOut })
  await practice.fault({ on: groupsOf, hold: true, times: 1 })
  expect(await readGroups(2, { shutsOut })).toEqual(closed)
  await expect.poll(requestCount).toBe(2)
  // The held request is answered once the fault is cleared, so its answer has the new name, unlike
  // one held by `delayAnswer`.
  await renameGroup('Open')
  await practice.clearFaults()
  await vi.waitFor(() => expect(newer).toHaveBeenCalledOnce())
  expect(await readGroups(2, { shutsOut })).not.toEqual(closed)
  expect(await requestCount()).toBe(2)
})
