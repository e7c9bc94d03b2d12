/* The entry of the application's frame: the real services and storage, without screens. */

import { Clock } from '@/core/background/clock'
import { CronDelegate } from '@/core/background/schedule'
import { SyncRun } from '@/core/background/sync-run'
import { BrowserFiles } from '@/core/components/emulator/files/browser-files'
import type { Services } from '@/kernel/services'
import { bootForTest } from '../boot'
import { SoakCommands } from './commands'
import type { Device } from './device'
import { otherActivities } from './kinds'
import { isKilled } from './user'

const { device } = parent as unknown as { device: Device }

/** Cuts short pauses shorter, and leaves the schedule to the history. */
class HistoryClock extends Clock {
  override now(): number {
    return Date.now() + device.skew
  }

  override after(ms: number, callback: () => void): () => void {
    return ms > 0 && ms <= 1000 ? super.after(1, callback) : () => {}
  }
}

function reportErrors() {
  const report = (error: unknown) => {
    if (error instanceof Error && !isKilled()) device.errors.push(error.stack ?? error.message)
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

/** Told from the answer itself: the application's own classification is under test. */
function isRefusing(body: unknown): boolean {
  const text = typeof body === 'string' ? body : JSON.stringify(body)
  if (/"errorcode":"(sitemaintenance|dbconnectionfailed|invalidtoken)"/.test(text)) return false
  return /"(errorcode|warningcode|errormessage|notification)":"[^"]/.test(text)
}

/** Numbers the calls, so that the judge knows which answers arrived. Returns those under way. */
function followCalls({ $qxHttp: http }: Services): Set<number> {
  const underWay = new Set<number>()
  const { transport } = http
  http.transport = {
    ...transport,
    async send(request) {
      const id = device.nextCall()
      const url = request.url.replace('/server.php?', `$&call=${id}&`)
      underWay.add(id)
      const answer = await transport.send({ ...request, url }).finally(() => underWay.delete(id))
      if (answer.status === 200 && !isKilled()) device.onAnswer(id)
      if (answer.status === 200 && isRefusing(answer.body)) device.onRefusal()
      return answer
    },
  }
  return underWay
}

/** The tasks of activities that have no work in this history would take a third of its time. */
function skipIdleTasks() {
  const idle = otherActivities(device.options.kinds)
  const { register } = CronDelegate.prototype
  CronDelegate.prototype.register = function (name, task) {
    if (!idle.includes(name)) register.call(this, name, task)
  }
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

async function start() {
  Object.defineProperty(Navigator.prototype, 'onLine', { get: () => device.isOnline })
  reportErrors()
  reportWrites()
  skipIdleTasks()
  if (device.options.deletesFirst) deleteBeforeSending()
  const qx = bootForTest({ services: { $qxClock: new HistoryClock() } })
  const underWay = followCalls(qx)
  qx.$qxNavigation.go = async () => true
  Object.assign(qx.$qxUtil, { showConfirm: async () => {} })
  await Promise.all([qx.$qxApp.ready(), qx.$qxLang.start()])
  device.onStarted(new SoakCommands(qx, device, underWay))
}

void start()
