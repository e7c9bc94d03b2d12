/**
 * Milliseconds from the first answer after a failure to the announcement that the site is back. Doubles while
 * failures go on, since one function of a site may fail all the time.
 */
const [shortestPause, longestPause] = [1000, 600_000]

/** Milliseconds after an announcement in which another failure belongs to the same outage. */
const calmTime = 60_000

/** Notices when a site answers again after calls have failed. */
export class Outage {
  /** Whether the latest call got no answer. */
  isOn = false
  #hasFailed = false
  #isAnnouncing = false
  #pause = shortestPause
  #announcedAt = -Infinity

  constructor(private readonly announce: () => void) {}

  noteFailure() {
    this.isOn = true
    this.#hasFailed = true
  }

  noteAnswer() {
    this.isOn = false
    if (!this.#hasFailed || this.#isAnnouncing) return
    this.#isAnnouncing = true
    const sinceLast = performance.now() - this.#announcedAt
    const isNew = sinceLast > Math.max(2 * this.#pause, calmTime)
    this.#pause = isNew ? shortestPause : Math.min(2 * this.#pause, longestPause)
    setTimeout(() => this.#end(), this.#pause)
  }

  #end() {
    this.#isAnnouncing = false
    this.#hasFailed = false
    this.#announcedAt = performance.now()
    this.announce()
  }
}
