/* The entry of the application's frame: the real services and storage, without screens. */

import { Clock } from '@/core/background/clock'
import { CronDelegate } from '@/core/background/cron'
import { SyncRun } from '@/core/background/sync-run'
import { Journal } from '@/core/components/course/activity/sync/journal'
import { OnceOnlySender } from '@/core/components/course/activity/sync/send-once'
import { BrowserFiles } from '@/core/components/emulator/files/browser-files'
import { refuseWrite } from '@/core/util/failures'
import { IdleTimeout } from '@/core/util/idle-timeout'
import { ReadableError } from '@/core/util/refusal'
import type { Services } from '@/kernel/services'
import { bootForTest } from '../boot'
import { SoakCommands } from './commands'
import type { Device } from './device'
import { kindOf, kinds, otherActivities } from './kinds'
import { isKilled } from './user'

const { device } = parent as unknown as { device: Device }

/**
 * Shortens pauses of up to a second, and ignores longer timers, since the history decides when tasks run. The
 * pause between two messages stays long enough to keep dozens from falling into one second.
 */
class HistoryClock extends Clock {
  override now(): number {
    return Date.now() + device.skew
  }

  override steadyNow(): number {
    return this.now()
  }

  override after(ms: number, callback: () => void): () => void {
    return ms > 0 && ms <= 1000 ? super.after(ms / 8, callback) : () => {}
  }
}

function reportErrors() {
  const report = (error: unknown) => {
    const isFault = error instanceof Error && !(error instanceof ReadableError)
    if (isFault && !isKilled()) device.errors.push(error.stack ?? error.message)
  }
  console.debug = () => {}
  console.error = (...line) => line.forEach(report)
  addEventListener('error', ({ error }) => report(error))
  addEventListener('unhandledrejection', ({ reason }) => report(reason))
}

/** Lets the device kill the application before any write to a file or to a store of work. */
function reportWrites() {
  const { transaction } = IDBDatabase.prototype
  IDBDatabase.prototype.transaction = function (stores, mode, options) {
    const mayHoldWork = mode === 'readwrite' && !['wscache', 'cron'].includes(String(stores))
    if (mayHoldWork) device.onWrite(`write to ${stores}`)
    return transaction.call(this, stores, mode, options)
  }
  for (const name of ['write', 'copy', 'move', 'remove', 'removeTree'] as const) {
    const operation = BrowserFiles.prototype[name]
    Object.assign(BrowserFiles.prototype, {
      [name](...args: unknown[]) {
        device.onWrite(`${name} ${args[0]}`)
        return Reflect.apply(operation, this, args)
      },
    })
  }
}

/** Whether the site refuses a write. Not asked of the application, whose own judgement is under test. */
function isRefusing(body: unknown): boolean {
  const text = typeof body === 'string' ? body : JSON.stringify(body)
  if (/"errorcode":"(sitemaintenance|dbconnectionfailed|invalidtoken)"/.test(text)) return false
  return /"(errorcode|warningcode|errormessage|notification)":"[^"]/.test(text)
}

function showsUnmarked(mark: string, called: string, form = new URLSearchParams()): boolean {
  const piece = device.pieces.find((each) => each.isUnmarked && each.mark === mark)
  return !!piece && !!kindOf(piece.kind).showsUnmarked?.(piece, called, form)
}

/** Numbers the calls, for the check at the end of the history. Returns the numbers of those under way. */
function followCalls({ $qxHttp: http }: Services): Set<number> {
  const underWay = new Set<number>()
  const writes = device.options.kinds.flatMap((name) => kindOf(name).writes)
  const { transport } = http
  http.transport = {
    ...transport,
    async send(request) {
      const id = device.nextCall()
      const url = request.url.replace('/server.php?', `$&call=${id}&`)
      underWay.add(id)
      const answer = await transport.send({ ...request, url }).finally(() => underWay.delete(id))
      if (answer.status !== 200 || isKilled()) return answer
      const form = typeof request.body === 'string' ? new URLSearchParams(request.body) : undefined
      device.onAnswer(id)
      const called = form?.get('wsfunction') ?? ''
      const text = typeof answer.body === 'string' ? answer.body : ''
      // Users see neither the comments in an answer of the gradebook nor anything of a failed read.
      const isHidden = called.startsWith('gradereport_') || text.includes('"exception":')
      const isShown = (mark: string) => text.includes(mark) || showsUnmarked(mark, called, form)
      if (!isHidden) device.onShown(form?.get('wstoken') ?? '', isShown)
      if (writes.includes(called) && isRefusing(answer.body)) device.onRefusal()
      return answer
    },
  }
  return underWay
}

/** Leaves out the tasks of activities without work in this history, which would take a third of its time. */
function skipIdleTasks() {
  const idle = otherActivities(device.options.kinds)
  const { register } = CronDelegate.prototype
  CronDelegate.prototype.register = function (name, task) {
    if (!idle.includes(name)) register.call(this, name, task)
  }
}

/** Shortens the timeout of a silent site, which would take most of a history's time. */
function cutSilenceShort() {
  const { restart } = IdleTimeout.prototype
  IdleTimeout.prototype.restart = function (time = 30_000) {
    restart.call(this, time / 10)
  }
}

/** Sets the clock wrong for the whole application, whatever it reads the time with. */
function setClockWrong() {
  const { clockError } = device.options
  const RightDate = Date
  const now = () => RightDate.now() + clockError
  globalThis.Date = new Proxy(RightDate, {
    construct: (target, args, newTarget) =>
      Reflect.construct(target, args.length ? args : [now()], newTarget),
    apply: () => new RightDate(now()).toString(),
    get: (target, name) => (name === 'now' ? now : Reflect.get(target, name)),
  })
}

function deleteBeforeSending() {
  const { send } = SyncRun.prototype
  SyncRun.prototype.send = function (store, records, sender) {
    return (send<(typeof records)[number]>).call(this, store, records, {
      ...sender,
      send: async (record, saveProgress) => {
        await store.remove(record, this.siteId)
        return sender.send(record, saveProgress)
      },
    })
  }
}

function neverLook() {
  const { send } = OnceOnlySender.prototype
  OnceOnlySender.prototype.send = function (write, siteId) {
    return send.call(this, { ...write, findSent: async () => [] }, siteId) as never
  }
}

/** Breaks the application on purpose: it takes work on the site for other work with the same words. */
function ignoreClaims() {
  Journal.prototype.listClaimedByOthers = async () => []
}

/** Breaks the application on purpose: it gives waiting work up for conflicts that do not exist. */
function reportFalseConflicts({ $qxLang: language }: Services) {
  const { send } = SyncRun.prototype
  const reasons = kinds.flatMap(({ conflicts = [] }) =>
    conflicts.map((key) => language.instant(key)),
  )
  SyncRun.prototype.send = function (store, records, sender) {
    const refusing = { ...sender, send: () => refuseWrite(reasons.join(' ')) }
    return (send<(typeof records)[number]>).call(this, store, records, refusing)
  }
}

async function start() {
  Object.defineProperty(Navigator.prototype, 'onLine', { get: () => device.isOnline })
  reportErrors()
  reportWrites()
  skipIdleTasks()
  setClockWrong()
  cutSilenceShort()
  const { sabotage } = device.options
  if (sabotage === 'delete-first') deleteBeforeSending()
  if (sabotage === 'never-look') neverLook()
  if (sabotage === 'ignore-claims') ignoreClaims()
  const qx = bootForTest({ services: { $qxClock: new HistoryClock() } })
  const underWay = followCalls(qx)
  qx.$qxNavigation.go = async () => true
  Object.assign(qx.$qxUtil, { showConfirm: async () => {} })
  // As `main.ts` does: without the page server's clock, `siteTime` would be as wrong as the device's.
  await Promise.all([qx.$qxApp.ready(), qx.$qxLang.start(), qx.$qxWS.measurePageServer()])
  if (sabotage === 'false-conflicts') reportFalseConflicts(qx)
  device.onStarted(new SoakCommands(qx, device, underWay))
}

void start()
