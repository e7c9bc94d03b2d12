/** Lets only the newest of overlapping asynchronous runs publish its result. */
export class Latest {
  #run = 0

  /**
   * Starts a run and supersedes the earlier ones. The returned function tells whether it is still the newest.
   */
  begin(): () => boolean {
    const run = ++this.#run
    return () => run === this.#run
  }

  /** Supersedes every run that is under way. */
  cancel() {
    this.#run++
  }
}
