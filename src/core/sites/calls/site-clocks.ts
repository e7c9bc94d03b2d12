import { ref } from 'vue'
import { ignore } from '@/kernel/log'
import { deviceTime, readSleep } from '@/core/util/times'

/** In localStorage: milliseconds by which the device's clock was ahead of each site's. */
const storageKey = 'qxCoreClockLeads'

/**
 * Stands for the page's own server among the URLs. Its clock counts for sites that hide theirs: it is right
 * more often than the device's.
 */
export const pageServer = ''

/** Milliseconds. Smaller differences between clocks are ignored. */
const tolerance = 5000

const minute = 60_000

/**
 * The clocks of the sites, as their answers tell them. They run on `performance.now()`, so that it makes no
 * difference to them when the device's clock is set.
 */
export class SiteClocks {
  /** Milliseconds by which `performance.now()` is ahead of each site's clock, by the site's URL. */
  readonly #leads = new Map<string, number>()
  /** Since when the answers of a site contradict its lead, by `performance.now()`. */
  readonly #contradicted = new Map<string, number>()
  readonly #storedLeads = readLeads()
  /** Changes when time has passed, so that whatever shows a time renders again. */
  readonly #moment = ref(0)
  #timer = 0
  /** Milliseconds by which the device's clock was ahead of `performance.now()` when that was last looked at. */
  #jumpedTo = deviceTime() - performance.now()
  #leadsThen = new Map<string, number>()
  #slept: Promise<number> | undefined

  /** `readUptime` is explained at `readSleep`. */
  constructor(
    private readonly readUptime: () => Promise<number | undefined> = async () => undefined,
  ) {
    // Looks at the time after the device has slept, during which timers stand still.
    for (const event of ['focus', 'online']) addEventListener(event, this.#move)
    for (const event of ['visibilitychange', 'resume']) document.addEventListener(event, this.#move)
  }

  /** Milliseconds since the epoch at a site. Reactive: changes with each minute of the site. */
  now(siteurl: string): number {
    const now = this.#now(siteurl)
    void this.#moment.value
    this.#timer ||= window.setTimeout(this.#move, minute - (now % minute))
    return now
  }

  /**
   * Takes the time from an answer. A slow answer makes the lead seem larger, so the smallest one counts, until
   * the site's clock is set back. `sent` is when the request was sent, by `performance.now()`.
   */
  measure(siteurl: string, siteTime: number, sent?: number) {
    this.#slept ??= readSleep(this.readUptime)
    const before = this.#now(siteurl)
    if (sent !== undefined && this.#isSetBack(siteurl, sent - siteTime)) this.#leads.delete(siteurl)
    this.#setLead(siteurl, performance.now() - siteTime)
    const now = this.#now(siteurl)
    this.#store(siteurl, deviceTime() - now)
    if (Math.abs(now - before) > tolerance) this.#move()
  }

  /**
   * Takes a time in whole seconds that the site has set at some moment since `asked`. If the clock so far
   * agrees with that, it stays, since after a slow answer it is the more exact one.
   */
  note(siteurl: string, siteTime: number, asked = performance.now()) {
    const passed = this.#now(siteurl) - siteTime
    const mayBeRight = passed >= 0 && passed <= performance.now() - asked + 1000
    // Goes on following the page's server, whose next answer may be quicker and so more exact.
    if (mayBeRight && this.#leads.has(pageServer)) return
    this.measure(siteurl, mayBeRight ? siteTime + passed : siteTime)
  }

  /**
   * Whether the site's clock was set back: its answers have been behind for three minutes. Single answers may
   * be behind because a site's servers have different clocks.
   */
  #isSetBack(siteurl: string, smallestLead: number): boolean {
    const now = performance.now()
    const isContradicted = smallestLead - (this.#leads.get(siteurl) ?? Infinity) > tolerance
    if (!isContradicted) this.#contradicted.delete(siteurl)
    else if (!this.#contradicted.has(siteurl)) this.#contradicted.set(siteurl, now)
    return now - (this.#contradicted.get(siteurl) ?? now) > 3 * minute
  }

  #setLead(siteurl: string, lead: number) {
    this.#leads.set(siteurl, Math.min(lead, this.#leads.get(siteurl) ?? Infinity))
  }

  #now(siteurl: string): number {
    const lead = this.#leads.get(siteurl) ?? this.#leads.get(pageServer)
    if (lead !== undefined) return performance.now() - lead
    return deviceTime() - (this.#storedLeads[siteurl] ?? this.#storedLeads[pageServer] ?? 0)
  }

  readonly #move = () => {
    clearTimeout(this.#timer)
    this.#timer = 0
    this.#moment.value++
    const jumpedTo = deviceTime() - performance.now()
    if (jumpedTo - this.#jumpedTo > tolerance) void this.#catchUp(this.#leadsThen)
    this.#jumpedTo = jumpedTo
    this.#leadsThen = new Map(this.#leads)
  }

  /**
   * Called when the device's clock has jumped: it was set, or the device has slept. Some systems stop
   * `performance.now()` during sleep, so the sites' clocks are put forward by that time. `leads` are those
   * from before the jump, since an answer may have corrected a clock already.
   */
  async #catchUp(leads: Map<string, number>) {
    const before = this.#slept
    this.#slept = readSleep(this.readUptime)
    const slept = (await this.#slept) - ((await before) ?? NaN)
    if (!(slept > tolerance)) return
    for (const [siteurl, lead] of leads) this.#setLead(siteurl, lead - slept)
    this.#move()
  }

  /** Stores the lead for a start without a connection: a device's clock that is wrong mostly stays so. */
  #store(siteurl: string, lead: number) {
    if (Math.abs(lead - (this.#storedLeads[siteurl] ?? 0)) <= tolerance) return
    this.#storedLeads[siteurl] = lead
    try {
      localStorage.setItem(storageKey, JSON.stringify({ ...readLeads(), [siteurl]: lead }))
    } catch (error) {
      ignore('store the lead of the clock')(error)
    }
  }
}

function readLeads(): Record<string, number> {
  try {
    return JSON.parse(localStorage.getItem(storageKey) ?? '{}')
  } catch (error) {
    return ignore('read the lead of the clock')(error) ?? {}
  }
}
