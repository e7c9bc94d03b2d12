/*
 * Plays a seeded sequence of steps on a device while answering for the network and the site
 * between them. `play` prepares both sides, runs the plan's steps one at a time, and then brings
 * everything to rest so that the app can judge the final state. Meanwhile the site passes its
 * requests to `#intercept`, which runs concurrently with the current step. The two sides meet in
 * shared fields: a step arms `#trouble`, and `#faultFor` counts it down and turns it into a fault.
 * Notes, device errors, struck faults and the verdict gather in `outcome`.
 */
import { merge } from '../../practice-site/http/control.ts'
import type { Fault } from '../../practice-site/http/faults.ts'
import type { LoggedRequest, PracticeSite } from '../../practice-site/site.ts'
import type {
  Account,
  HandledCall,
  KindSummary,
  Line,
  Sabotage,
  Verdict,
} from '../../src/testing/soak/protocol.ts'
import { elsewhereMark } from '../../src/testing/soak/protocol.ts'
import { Random } from '../../src/testing/soak/random.ts'
import type { RemoteDevice } from './device.ts'
import { databaseFaults, fileRefusals, gatewayAnswers } from './answers.ts'
import { accounts, makePlan, type Effect, type Plan, type Step, type Trouble } from './plan.ts'

export interface HistoryOptions {
  /** The kinds of work to choose from. */
  kinds: KindSummary[]
  /**
   * Handed to the device at each start, so it also holds after a restart.
   */
  sabotage?: Sabotage
}

/**
 * Lists start empty and fill as the history runs. The verdict's `fates` and `excusedDoubles` come
 * at the very end, so a history that throws midway leaves them empty.
 */
export interface Outcome extends Verdict {
  seed: number
  /** What happened, for somebody who has to find a fault. */
  lines: Line[]
  /** The faults that really struck. */
  struck: string[]
}

/** Because of the `status`, the site does not handle the request; because of `lose`, no answer arrives. */
const unreachable: Fault = { status: 503, lose: true }

/**
 * Here the site does not act either. `{ silent: true }` without a status is the case where it acts
 * but says nothing.
 */
const silence: Fault = { status: 503, silent: true }

const refusal: Fault = {
  refuse: { errorcode: 'nopermissions', message: 'You may not do this now.' },
}

/** Work may need a run for each of its steps, such as a page of a wiki that is not made yet. */
const maxFinalRuns = 3

/** Plays one seeded history between a device and a practice site of its own. */
export class History {
  /**
   * A field rather than the result of `play`, so that the lines and problems gathered so far
   * survive when `play` throws or hangs.
   */
  readonly outcome: Outcome
  readonly #random: Random
  readonly #delays: Random
  readonly #handled: HandledCall[] = []
  readonly #expired = new Set<Account>()
  readonly #plan: Plan
  #account: Account = 'student'
  #isOnline = true
  #trouble?: Trouble
  /** A change of account that began during a call. */
  #switching?: Promise<void>
  /**
   * Work from elsewhere that is under way. The device's requests wait for it: otherwise both could change the
   * same item at once, without having seen each other's work.
   */
  #elsewhere?: Promise<void>

  /**
   * From here on the site's requests reach `#intercept`. Delays have a generator of their own: how
   * many writes arrive must not shift what `#random` yields.
   */
  constructor(
    seed: number,
    private readonly site: PracticeSite,
    private readonly remote: RemoteDevice,
    private readonly options: HistoryOptions,
  ) {
    this.#random = new Random(seed)
    this.#delays = new Random(seed)
    this.#plan = makePlan(this.#random, options.kinds)
    this.outcome = { seed, lines: [], struck: [], problems: [], fates: [], excusedDoubles: 0 }
    site.intercept = (request) => this.#intercept(request)
  }

  async play(): Promise<void> {
    await this.#prepare()
    for (const [index, step] of this.#plan.steps.entries()) {
      this.#note(`${index + 1}. ${step.action}`)
      await this.#playStep(step)
    }
    await this.#finish()
  }

  async #prepare() {
    const { app } = this.remote
    await this.#start()
    // Names the kinds that the plan chose, not those offered. There are at most `maxKinds`, so
    // `makePlan` takes them all and the rest of the plan comes out the same.
    this.#note(`npm run soak -- --count 1 --seed ${this.outcome.seed} --kinds ${this.#kindNames()}`)
    this.#note(`     the device's clock is ${this.#plan.clockError / 60_000} minutes ahead`)
    const { isSlow, settings } = this.#plan
    this.#note(`     the site's settings: ${JSON.stringify(settings)}`)
    if (isSlow) this.#note('     the network is slow')
    merge(this.site.state, { settings })
    for (const kind of this.#kindNames()) {
      // One kind after another, since each is arranged on a state that already holds what the
      // earlier ones added.
      merge(this.site.state, await app('arrange', kind, this.site.state, this.#nextSeed()))
    }
    // The student comes last, matching the initial value of `#account`.
    for (const account of accounts.toReversed()) {
      await app('addAccount', account, this.site.url)
      await this.#playAll('prepare', account)
    }
    await this.#settle()
  }

  async #playStep({ action, trouble, seed }: Step) {
    const { app, device } = this.remote
    // Choices within a step come from its own seed, because their number depends on how the
    // history has gone.
    const random = new Random(seed)
    if (!this.#isOnline && random.chance(0.15)) await this.#setOnline(true)
    if (this.#isOnline && random.chance(0.4)) await this.#renewToken(this.#account)
    // `random.pick` below needs at least one kind that the current account can work on.
    if (action.startsWith('work') && !this.#kindNames(this.#account).length) await this.#switch()
    // A function, so that the account is read when the work starts, after any switch above.
    const work = () => app('play', random.pick(this.#kindNames(this.#account)), 'act', seed)
    const synchronise = () =>
      random.chance(0.7) ? app('synchronise') : app('synchronise', this.#account)
    const actions: Record<Step['action'], () => Promise<unknown>> = {
      work,
      synchronise,
      'somebody else works': () => this.#workElsewhere(random),
      'work during a synchronisation': () => Promise.all([synchronise(), work()]),
      'change the connection': () => this.#setOnline(!this.#isOnline),
      'change the account': () => this.#switch(),
      'change the window': async () => {
        await device('changeWindow')
        await app('switchTo', this.#account)
      },
      restart: () => device('kill'),
    }
    const killsAtWrite = trouble?.effect === 'restart before a write to the storage'
    const killsInSave = trouble?.effect === 'silent site, and a restart during the save'
    // `after` counts the writes that pass, while the device is told which write to die at: 0
    // becomes 1, the first write. This trouble is not put in `#trouble`, as no request is to be
    // struck.
    if (killsAtWrite) await device('killAtWrite', trouble.after + 1)
    else this.#trouble = trouble && { ...trouble }
    if (killsInSave) await device('killInSave', true)
    await actions[action]()
    // Cleared before `#settle`, so that the requests still to come meet no new trouble. A switch
    // begun inside a request may outlast the action, hence the wait.
    this.#trouble = undefined
    await this.#switching
    if (killsAtWrite) await device('killAtWrite', 0)
    if (killsInSave) await device('killInSave', false)
    // The device may be down through the action itself, a fault or a kill at the storage. The
    // storage kinds count as struck only here, once the device has really died; the others are
    // recorded in `#faultFor`.
    if (!(await device('isRunning'))) {
      if (killsAtWrite || killsInSave) this.outcome.struck.push(trouble.effect)
      await this.#start()
    }
    await this.#settle()
  }

  /** The site is healthy again and everything is synchronised; then the judge looks. */
  async #finish() {
    const { app } = this.remote
    this.#note('The end: two days later the site is healthy')
    await app('passDays', 2)
    await this.#setOnline(true)
    for (const account of accounts) await this.#renewToken(account)
    for (const account of accounts) {
      await app('switchTo', account)
      // Wiki pages may still be locked. The locks would lapse within seconds, but the history ends sooner.
      for (const page of this.site.state.subwikis.flatMap(({ pages }) => pages)) delete page.lock
      let left: string[] = []
      // Runs at least once, then again while something is left, up to `maxFinalRuns`. Only what
      // the last run leaves is a problem.
      for (let run = 0; run < maxFinalRuns && (!run || left.length); run++) {
        await this.#playAll('finish', account)
        await app('synchronise', account)
        await this.#settle()
        left = await app('leftovers', this.#kindNames())
      }
      this.outcome.problems.push(...left.map((what) => `left behind by ${account}: ${what}`))
    }
    // `problems` is taken out first, or `Object.assign` would replace the list gathered during the
    // history.
    const { problems, ...verdict } = await app('judge', this.site.state, this.#handled)
    this.outcome.problems.push(...problems)
    Object.assign(this.outcome, verdict)
  }

  async #intercept(request: LoggedRequest): Promise<Fault> {
    // Work from elsewhere must not wait for `#elsewhere`: it would be waiting for itself.
    if (isElsewhere(request)) return {}
    await this.#elsewhere
    const fault = this.#isOnline ? await this.#faultFor(request) : unreachable
    const id = Number(request.address.match(/[?&]call=(\d+)/)?.[1])
    const { late: isLate = false } = fault
    // Records the calls that the site handles, even if the answer is lost. `{ lose: true }`
    // counts, and `{ status: 503, lose: true }` does not, but a status with `late` does. Without a
    // `call` number in the address, `id` is NaN and nothing is recorded.
    if (id && !fault.refuse && (!fault.status || isLate)) {
      const parameters = JSON.stringify(request.parameters)
      // True for all handled calls while that trouble is armed, including those that pass before
      // it first strikes.
      const isOverloaded = this.#trouble?.effect === 'database overloaded'
      this.#handled.push({ id, parameters, isLate, isOverloaded })
    }
    const isHeldUp = this.#plan.isSlow && this.#isWrite(request) && this.#delays.chance(0.25)
    // Not with a fault: after a restart, the device would look for the write before it has arrived.
    return isHeldUp && !Object.keys(fault).length ? { delay: 400 } : fault
  }

  #isWrite({ called = '' }: LoggedRequest): boolean {
    return this.#plan.kinds.some(({ writes }) => writes.includes(called))
  }

  async #faultFor(request: LoggedRequest): Promise<Fault> {
    const { called, address, parameters } = request
    const isUpload = address.includes('upload.php')
    const isWrite = this.#isWrite(request)
    const trouble = this.#trouble
    const isTarget = trouble && { write: isWrite, upload: isUpload, any: true }[trouble.target]
    // Only requests of the target kind count down. With `after` 1, the first finds 1 and passes,
    // and the second finds 0 and is struck. Below zero it keeps striking until `#trouble` is
    // cleared.
    const effect = isTarget && trouble.after-- <= 0 ? trouble.effect : undefined
    if (effect || isWrite || isUpload) {
      // Marks such as `w12x` tie a request to pieces of work in the notes; the set names a
      // repeated one once. The fallback is needed because `JSON.stringify(undefined)` gives no
      // string to match.
      const marks = new Set(JSON.stringify(parameters ?? '').match(/w\d+x/g))
      const words = [called ?? address.split('?')[0], ...marks, effect && `<- ${effect}`]
      this.#note(`     site: ${words.filter(Boolean).join(' ')}`)
    }
    if (!trouble || !effect) return {}
    // Not recorded yet: `#playStep` does so if the restart follows.
    if (effect === 'silent site, and a restart during the save') return silence
    this.outcome.struck.push(effect)
    // Restarts, account changes and expired tokens strike once even if the trouble lasts. Clearing
    // comes before `#strike` awaits anything, so a parallel request cannot set them off again.
    if (!trouble.lasts || /^(restart|account|tokens)/.test(effect)) this.#trouble = undefined
    return this.#strike(effect, isWrite)
  }

  async #strike(effect: Effect, isWrite: boolean): Promise<Fault> {
    switch (effect) {
      case 'connection broken before the site acts':
        return unreachable
      case 'connection broken after the site acts':
        return { lose: true }
      case 'connection gone during a call':
        await this.#setOnline(false)
        return { lose: true }
      case 'no answer, nor does the site act':
        return silence
      case 'no answer, though the site acts':
        return { silent: true }
      case '5xx':
        return { status: this.#random.pick([500, 502, 503, 504]) }
      case 'answer of a gateway':
        return { ...this.#random.pick(gatewayAnswers), late: this.#random.chance(0.4) }
      case 'site in maintenance':
        return { refuse: { errorcode: 'sitemaintenance' } }
      case 'database down':
        return { refuse: databaseFaults.connecting }
      case 'database overloaded':
        // An overloaded database lets some requests through, so `{}` is among the choices and
        // still counts as struck.
        return isWrite
          ? this.#random.pick([{}, { lose: true }, { refuse: databaseFaults.connecting }])
          : this.#random.pick([{}, { refuse: databaseFaults.reading }])
      case 'refusal':
        // The device hears of the refusal before the answer can reach it.
        if (isWrite) await this.remote.device('onRefusal')
        return refusal
      case 'file refused':
        return { refuse: this.#random.pick(fileRefusals) }
      case 'tokens expired':
        this.site.expireTokens()
        for (const account of accounts) this.#expired.add(account)
        return {}
      case 'account changed during a call':
        // The request is held until the switch is done. The promise is kept so that `#playStep`
        // can wait for it too.
        await (this.#switching = this.#switch())
        return {}
      // Both restarts during a request: the device dies first, and the fault then decides whether
      // the site still acts.
      default:
        await this.remote.device('kill')
        return effect === 'restart before the site acts' ? unreachable : { lose: true }
    }
  }

  async #start() {
    const { sabotage } = this.options
    const { clockError } = this.#plan
    await this.remote.device('start', { kinds: this.#kindNames(), clockError, sabotage })
  }

  /** For a kind that nobody else can work on, nothing happens. */
  async #workElsewhere(random: Random) {
    const kinds = this.#plan.kinds.filter(({ isShared }) => isShared)
    if (!kinds.length) return
    const { name } = random.pick(kinds)
    // Earlier work settles first. Requests that the device sends afterwards wait in `#intercept`
    // until the work from elsewhere is done.
    await this.remote.app('settle')
    this.#elsewhere = this.remote.app('workElsewhere', name, this.site.state, this.#nextSeed())
    await this.#elsewhere
  }

  async #switch() {
    this.#account = this.#account === 'student' ? 'teacher' : 'student'
    this.#note(`     now the ${this.#account}`)
    await this.remote.app('switchTo', this.#account)
  }

  async #setOnline(isOnline: boolean) {
    // Set before the app is told, so that requests arriving meanwhile already meet the new state.
    this.#isOnline = isOnline
    this.#note(`     now ${isOnline ? 'online' : 'offline'}`)
    await this.remote.app('setOnline', isOnline)
  }

  async #renewToken(account: Account) {
    // `delete` is false for an account whose token has not expired, and then nothing happens.
    if (!this.#expired.delete(account)) return
    this.#note(`     ${account} signs in again`)
    await this.remote.app('renewToken', account)
  }

  async #playAll(part: 'prepare' | 'finish', account: Account) {
    for (const kind of this.#kindNames(account)) {
      await this.remote.app('play', kind, part, this.#nextSeed())
    }
  }

  async #settle() {
    await this.remote.app('settle')
    const { lines, errors } = await this.remote.device('endStep')
    this.outcome.lines.push(...lines)
    this.outcome.problems.push(...errors.map((error) => `error: ${error}`))
  }

  /**
   * The time matters: the device's own lines are added only at the end of a step, and the report
   * sorts both by it.
   */
  #note(text: string) {
    this.outcome.lines.push({ time: Date.now(), text })
  }

  #kindNames(account?: Account): string[] {
    const kinds = this.#plan.kinds.filter((kind) => !account || kind.accounts.includes(account))
    return kinds.map(({ name }) => name)
  }

  #nextSeed(): number {
    return this.#random.int(0, 2 ** 31)
  }
}

const isElsewhere = ({ address }: LoggedRequest) => address.includes(`${elsewhereMark}=`)
