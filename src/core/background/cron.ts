import { ignore, logFailure } from '@/kernel/log'
import { resolveObject, type HandlerSource } from '@/kernel/resolve'
import type { Services } from '@/kernel/services'
import { qxCoreSettingsSyncOnlyOnWifi } from '@/core/settings'
import { isRefusal } from '@/core/util/failures'
import { allPromises, limitTo } from '@/core/util/promises'

export const qxCoreCronInterval = 3600000
/** Milliseconds: the shortest interval of a task, and the delay after a failed or postponed run. */
export const qxCoreCronMinInterval = 300000
export const qxCoreCronDesktopMinInterval = 60000
/** Milliseconds after which a run counts as done, so that it does not hold up the others. */
export const qxCoreCronMaxTimeProcess = 120000
export const qxCoreCronStore = 'cron'

/** Milliseconds that the first screen has for its own requests before waiting work is sent. */
const catchUpDelay = 3000

/** Milliseconds until what a catch-up could not send is tried again. Then it is left to the schedule. */
const catchUpRetries = [15_000, 45_000, 120_000]

/** A task that runs on a schedule. */
export interface PeriodicTask {
  /** `siteId` is the site of a forced run; a scheduled run covers every site. */
  execute(siteId?: string): unknown
  /** Sends the waiting work of every account now, whatever the schedule says. */
  catchUp?(): unknown
  /** Whether an account has work that the site has not taken yet. */
  hasWaitingWork?(siteId: string): Promise<boolean>
  /** Milliseconds between two runs; an hour when absent. */
  getInterval?(): number | string
  /** Whether it needs a connection; it does when absent. */
  usesNetwork?(): boolean
  /** Whether it obeys the setting to synchronise on Wi-Fi only; it does when absent. */
  isSync?(): boolean
  /** Whether it runs when the user synchronises from the settings. When absent, `isSync` decides. */
  canManualSync?(): boolean
}

interface TaskRecord {
  name: string
  task: PeriodicTask
  /** False while the task waits for a connection. */
  isStarted: boolean
  cancelTimer?: () => void
}

interface LastRun {
  id: string
  value: unknown
}

export function intervalOf(task: PeriodicTask, isDesktop: boolean): number {
  if (!task.getInterval) return qxCoreCronInterval
  const shortest = isDesktop ? qxCoreCronDesktopMinInterval : qxCoreCronMinInterval
  return Math.max(shortest, parseInt(String(task.getInterval()), 10) || 0)
}

/** The delay until the next run; one interval at most, in case the clock was set back. */
export function timeToNextRun(lastRun: number, interval: number, now: number): number {
  return Math.min(interval, Math.max(0, lastRun + interval - now))
}

/** Runs the application's periodic tasks, one at a time. */
export class CronDelegate {
  readonly #tasks = new Map<string, TaskRecord>()
  readonly #queue = limitTo(1)
  #lastRuns?: Promise<LastRun[]>
  #cancelCatchUp?: () => void
  #cancelRetry?: () => void

  constructor(private readonly qx: Services) {}

  /** Starts a task; the first registration of a name wins. A string names a service or one of its members. */
  register(name: string, source: HandlerSource<PeriodicTask>) {
    if (this.#tasks.has(name)) {
      this.#log.debug(`The cron hook '${name}' is already registered.`)
      return
    }
    this.#log.debug(`Register hook '${name}' in cron.`)
    const found = resolveObject(this.qx, source) as PeriodicTask | (() => PeriodicTask)
    const task = typeof found === 'function' ? found() : found
    if (!task) {
      this.#log.error(`The cron hook '${name}' has an invalid instance, deleting.`)
      return
    }
    const record = { name, task, isStarted: false }
    this.#tasks.set(name, record)
    this.#start(record)
  }

  /** Runs all tasks that may run on request, now and for one site. Rejects, with nothing, if any failed. */
  forceSyncExecution(siteId: string): Promise<void> {
    const runs = this.#records(isManualSync).map((record) => {
      record.isStarted = true
      this.#cancelTimer(record)
      return this.#attempt(record, { isForced: true, siteId })
    })
    return allPromises(runs)
  }

  /** Starts the tasks that stopped while offline. */
  startNetworkHooks() {
    for (const record of this.#records(usesNetwork)) this.#start(record)
  }

  /** Calls `catchUp` after a short delay. More requests in that time cause no further call. */
  catchUpSoon() {
    this.#cancelCatchUp ??= this.qx.$qxClock.after(catchUpDelay, () => {
      this.catchUp().catch(ignore('send the waiting work'))
    })
  }

  /** Lets the tasks send their waiting work. Their timers stay as they are. */
  catchUp(): Promise<void> {
    this.#cancelCatchUp?.()
    this.#cancelCatchUp = undefined
    this.#cancelRetry?.()
    return this.#catchUp(
      this.#records((task) => !!task.catchUp),
      catchUpRetries,
    )
  }

  async #catchUp(records: TaskRecord[], [retryDelay, ...laterDelays]: number[]): Promise<void> {
    await this.qx.$qxApp.ready()
    if (!this.qx.$qxApp.isOnline() || (await this.#mustWaitForWifi())) return
    const failed: TaskRecord[] = []
    const run = async (record: TaskRecord) => {
      const { name, task } = record
      const work = () => this.#withTimeLimit(name, async () => task.catchUp?.())
      await this.#queue(work).catch((failure) => {
        if (!isRefusal(failure)) failed.push(record)
        return Promise.reject(failure)
      })
    }
    await allPromises(records.map(run)).finally(() => {
      if (!failed.length || !retryDelay) return
      this.#cancelRetry?.()
      this.#cancelRetry = this.qx.$qxClock.after(retryDelay, () => {
        this.#catchUp(failed, laterDelays).catch(ignore('send the waiting work again'))
      })
    })
  }

  /** Whether any task has waiting work of an account. Rejects when that cannot be read. */
  async hasWaitingWork(siteId: string): Promise<boolean> {
    const asked = this.#records((task) => !!task.hasWaitingWork)
    const answers = await Promise.all(asked.map(({ task }) => task.hasWaitingWork?.(siteId)))
    return answers.includes(true)
  }

  hasSyncHooks(): boolean {
    return this.#records(isSync).length > 0
  }

  hasManualSyncHooks(): boolean {
    return this.#records(isManualSync).length > 0
  }

  #records(matches: (task: PeriodicTask) => boolean): TaskRecord[] {
    return [...this.#tasks.values()].filter(({ task }) => matches(task))
  }

  #start(record: TaskRecord) {
    if (record.isStarted) return
    record.isStarted = true
    // No task runs before the application is ready: migrations, languages and files come first.
    void this.qx.$qxApp.ready().then(() => this.schedule(record))
  }

  /** Plans a task's next run, which is due at once if the last one lies back an interval or more. */
  async schedule(record: TaskRecord) {
    const lastRun = await this.#lastRun(record.name)
    if (!record.isStarted) return
    const now = this.qx.$qxClock.now()
    this.#runAfter(record, timeToNextRun(lastRun, this.#interval(record.task), now))
  }

  #runAfter(record: TaskRecord, delay: number) {
    if (record.cancelTimer) return
    this.#log.debug(`Scheduling next execution of hook '${record.name}' in: ${delay}ms`)
    record.cancelTimer = this.qx.$qxClock.after(delay, () => {
      record.cancelTimer = undefined
      this.#attempt(record, { isForced: false }).catch(ignore(`run hook '${record.name}'`))
    })
  }

  #cancelTimer(record: TaskRecord) {
    record.cancelTimer?.()
    record.cancelTimer = undefined
  }

  /** Puts a run into the queue if the connection allows it. Rejects, with nothing, when it fails. */
  async #attempt(record: TaskRecord, { isForced, siteId }: { isForced: boolean; siteId?: string }) {
    const { name, task } = record
    // A task from a remote add-on is not type-checked.
    if (typeof task.execute !== 'function') {
      this.#log.debug(`Cannot execute hook because is invalid: ${name}`)
      return Promise.reject()
    }
    if (usesNetwork(task) && !this.qx.$qxApp.isOnline()) {
      this.#log.debug(`Cannot execute hook because device is offline: ${name}`)
      record.isStarted = false
      return Promise.reject()
    }
    if (!isForced && isSync(task) && (await this.#mustWaitForWifi())) {
      this.#log.debug(`Cannot execute hook because device is using limited connection: ${name}`)
      this.#runAfter(record, qxCoreCronMinInterval)
      return Promise.reject()
    }
    return this.#queue(() => this.#run(record, siteId))
  }

  async #mustWaitForWifi(): Promise<boolean> {
    const onlyOnWifi = await this.qx.$qxConfig.get(qxCoreSettingsSyncOnlyOnWifi, false)
    return onlyOnWifi && this.qx.$qxApp.isNetworkAccessLimited()
  }

  async #run(record: TaskRecord, siteId?: string): Promise<void> {
    const { name, task } = record
    this.#log.debug(`Executing hook: ${name}`)
    try {
      await this.#withTimeLimit(name, async () => task.execute(siteId))
    } catch (failure) {
      logFailure(`Execution of hook '${name}' failed`, failure)
      this.#runAfter(record, qxCoreCronMinInterval)
      return Promise.reject()
    }
    this.#log.debug(`Execution of hook '${name}' was a success.`)
    await this.#storeLastRun(name)
    this.#runAfter(record, this.#interval(task))
  }

  async #withTimeLimit(name: string, work: () => Promise<unknown>) {
    const limit = Promise.withResolvers<void>()
    const cancelLimit = this.qx.$qxClock.after(qxCoreCronMaxTimeProcess, () => {
      this.#log.debug(`Resolving execution of hook '${name}' because it took too long.`)
      limit.resolve()
    })
    await Promise.race([work(), limit.promise]).finally(cancelLimit)
  }

  #interval(task: PeriodicTask): number {
    return intervalOf(task, this.qx.$qxApp.isDesktop())
  }

  /** When a task last ran. The tasks start together, so one read of the database serves them all. */
  async #lastRun(name: string): Promise<number> {
    this.#lastRuns ??= this.qx.$qxApp
      .getDB()
      .getAll<LastRun>(qxCoreCronStore)
      .catch(ignore('read the last runs of the hooks', () => []))
      .finally(() => (this.#lastRuns = undefined))
    const stored = (await this.#lastRuns).find(({ id }) => id === storedId(name))
    return parseInt(String(stored?.value), 10) || 0
  }

  /** Stores when a task last ran. A failure is ignored: the task only runs too early after a restart. */
  async #storeLastRun(name: string): Promise<void> {
    const record = { id: storedId(name), value: this.qx.$qxClock.now() }
    await this.qx.$qxApp
      .getDB()
      .insert(qxCoreCronStore, record)
      .catch(ignore(`store the last run of hook '${name}'`))
  }

  get #log() {
    return this.qx.$qxLog.getInstance('$qxCronDelegate')
  }
}

const storedId = (name: string) => `last_execution_${name}`

const usesNetwork = (task: PeriodicTask) => task.usesNetwork?.() ?? true
const isSync = (task: PeriodicTask) => task.isSync?.() ?? true
const isManualSync = (task: PeriodicTask) => task.canManualSync?.() ?? isSync(task)

declare module '@/kernel/services' {
  interface Services {
    $qxCronDelegate: CronDelegate
  }
}
