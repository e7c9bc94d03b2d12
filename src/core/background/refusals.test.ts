/*
 * Runs a small synchroniser against a practice site to check which failures leave waiting work
 * stored and which remove it. One essay is put in the store before each test; the test then
 * arranges a fault, calls `sync`, and reads back the store or the warnings. Three tables split the
 * outcomes: failures after which a later run succeeds, refusals that remove the work, and failures
 * that keep it and leave a warning.
 */
import { beforeEach, expect, test } from 'vitest'
import type { Services } from '@/kernel/services'
import { core } from '@/core'
import { emulator } from '@/core/components/emulator'
import { failWrite } from '@/core/util/failures'
import { bootForTest } from '@/testing/boot'
import { openPracticeSite, type PracticeSite } from '@/testing/practice-site'
import { signIn } from '@/testing/signed-in'
import { Synchroniser } from './synchroniser'
import { WaitingStore } from './waiting-store'

type Fault = Parameters<PracticeSite['fault']>[0]

const schema = { name: 'essays', keyPath: 'cmid' }
const writeFunction = 'core_completion_update_activity_completion_status_manually'

/** Uploads a file and then writes, as a submission does. */
class EssaySync extends Synchroniser {
  override readonly component = 'qxaModEssay'
  protected override readonly moduleName = 'assign'
  readonly essays = new WaitingStore<{ cmid: number }>(this.qx, schema)
  /**
   * Runs before the upload, so a rejection from here ends the attempt before the file or the write
   * is sent.
   */
  beforeSend = async (): Promise<unknown> => undefined
  /**
   * Decides in what form a failure reaches `SyncRun`, which gives a record up only for a
   * `WriteFailure` with `wserror` and without `advice`.
   */
  passOn: (failure: unknown) => Promise<never> = failWrite

  sync() {
    return this.synchronise(1, undefined, async (run) => {
      const site = await this.qx.$qxSitesManager.getSite(run.siteId)
      const send = async ({ cmid }: { cmid: number }) => {
        await this.beforeSend()
        // The upload comes first: a fault on it means that the write is never tried, while a fault
        // on the write strikes after the file has arrived.
        await site.uploadFile('essay.txt', { fileKey: 'file', fileName: 'essay.txt' })
        await site.write(writeFunction, { cmid, completed: 1 })
      }
      await run.send(this.essays, await this.essays.list({}, run.siteId), {
        // Reads `passOn` at each send, so a test can still replace it after construction. It
        // receives failures of the upload and of `beforeSend` too.
        send: (essay) => send(essay).catch(this.passOn),
        warning: (_, error) => this.deletedWarning('Essay', error),
      })
    })
  }
}

let qx: Services
let practice: PracticeSite
let sync: EssaySync

/**
 * Boots the application anew. A second call within a test stands for a reload: `qx` and `sync` are
 * replaced, while `practice` stays.
 */
async function start() {
  const essays = {
    name: 'essays',
    configure: (qx: Services) => qx.$qxSitesFactory.registerStores([schema]),
  }
  qx = bootForTest({ modules: [...core, emulator, essays] })
  // Warnings are translated at once, even before the texts have loaded.
  await Promise.all([qx.$qxApp.ready(), qx.$qxLang.start()])
  sync = new EssaySync(qx)
}

beforeEach(async () => {
  practice = await openPracticeSite()
  await start()
  await signIn(qx, 'student', practice)
  await qx.$qxFS.writeFile('essay.txt', 'My essay')
  const { modules } = await practice.state()
  await sync.essays.put({ cmid: modules.find(({ completion }) => completion === 'manual')!.id })
})

/**
 * Returns a function because the tables are built when the module loads, before `beforeEach` has
 * assigned `practice`.
 */
const onWrite = (fault: Fault) => () => practice.fault({ on: writeFunction, ...fault })
const onUpload = (fault: Fault) => () => practice.fault({ on: 'upload.php', ...fault })
const exception = (errorcode: string, message = `Said ${errorcode}`) => ({
  refuse: { errorcode, message },
})
/**
 * Changes only the current `sync`, so a new `EssaySync` sends normally again.
 */
const failLocally = (fail: () => Promise<unknown>) => () => void (sync.beforeSend = fail)
const gatewayPage = { status: 200, body: { error: 'Bad gateway' } }

const failures: [string, () => unknown][] = [
  ['a cut connection', onWrite({ cut: true })],
  ['a lost answer', onWrite({ lose: true })],
  ['status 503', onWrite({ status: 503 })],
  ['an error page with status 200', onWrite(gatewayPage)],
  ['an expired token', onWrite(exception('invalidtoken'))],
  ['dbconnectionfailed', onWrite(exception('dbconnectionfailed'))],
  ['dmlreadexception', onWrite(exception('dmlreadexception'))],
  ['dmlwriteexception', onWrite(exception('dmlwriteexception'))],
  ['accessexception', onWrite(exception('accessexception'))],
  ['a function under an old name', onWrite(exception('invalidrecord', 'external_functions'))],
  ['an upload answered 401', onUpload({ status: 401 })],
  ['an upload answered 403', onUpload({ status: 403, body: { error: 'No', errorcode: 'no' } })],
  ['an upload answered 408', onUpload({ status: 408 })],
  ['an upload answered by an error page', onUpload(gatewayPage)],
  ['an upload that meets a database error', onUpload(exception('dmlwriteexception'))],
  ['a sync block', failLocally(() => qx.$qxLang.translateAndReject('qx.core.errorsyncblocked'))],
  [
    'the message of a file error',
    failLocally(() => qx.$qxFS.getFile('gone').catch(({ message }) => Promise.reject(message))),
  ],
  [
    'a connection error from before the custom strings changed',
    failLocally(() => {
      // Looked up before the custom strings load, so the rejection carries wording that the
      // language service no longer gives for this key.
      const text = qx.$qxLang.instant('qx.core.serverconnection')
      qx.$qxLang.loadCustomStrings('qx.core.serverconnection|No line|en')
      return Promise.reject(text)
    }),
  ],
]

test.each(failures)('%s keeps the work, and a later run sends it', async (_, arrange) => {
  await arrange()
  const failure = await sync.sync().catch((reason) => reason)
  // The wording differs from row to row, so only an empty text fails here.
  expect(String(failure)).not.toBe('')
  expect(await sync.essays.has()).toBe(true)

  await practice.clearFaults()
  // A new instance drops any `beforeSend` that the row has replaced, just as `clearFaults` ends
  // the faults of the site.
  sync = new EssaySync(qx)
  expect(await sync.sync()).toEqual({ updated: true, warnings: [] })
  expect(await sync.essays.has()).toBe(false)
})

// The code `invalidrecord` also stands in the table above, where the message `external_functions`
// keeps the work. Here the message is `Said closed: course`, and the work goes.
test.each([
  ['the write', onWrite(exception('closed'))],
  ['a write about something deleted', onWrite(exception('invalidrecord', 'Said closed: course'))],
  ['the file', onUpload(exception('closed'))],
])('a refusal of %s removes the work, and its warning survives a reload', async (_, arrange) => {
  await arrange()
  // Needs no catch, since `discard` stores the warning, removes the record and lets the run
  // resolve.
  await sync.sync()
  await start()
  await qx.$qxSitesManager.restoreSession()
  expect(await sync.essays.has()).toBe(false)
  expect(await sync.getSyncWarnings(1)).toEqual([expect.stringMatching(/'Essay'.*Said closed/)])
})

test.each<[string, Fault, string]>([
  ['a text too large for the web server', { status: 413, page: '<h1>Too large</h1>' }, 'too large'],
  ['work for a hidden activity', exception('requireloginerror'), 'Said requireloginerror'],
  ['work whose sender does not say what was refused', exception('closed'), 'Said closed'],
])('%s keeps waiting, and the user is told why', async (name, fault, reason) => {
  // The same `closed` exception removes the work in the table above. Passed on as it is, it is a
  // plain refusal, to which `refusalOf` adds advice, so `#keepForChange` stores a warning and
  // rejects.
  if (name.includes('sender')) sync.passOn = (failure) => Promise.reject(failure)
  await practice.fault({ on: writeFunction, ...fault })
  await expect(sync.sync()).rejects.toThrow(reason)
  expect(await sync.essays.has()).toBe(true)
  const warning = expect.stringMatching(`still waiting.*${reason}`)
  expect(await sync.getSyncWarnings(1)).toEqual([warning])
})
