/** A stack of overlays (menus, popups) that intercept "back". The one opened last closes first. */
export class BackActions {
  readonly #actions: { run: () => void }[] = []
  readonly #listeners = new Set<() => void>()

  /** Returns a function that removes the action. */
  add(run: () => void): () => void {
    const action = { run }
    this.#actions.push(action)
    return () => {
      const index = this.#actions.indexOf(action)
      if (index < 0) return
      this.#actions.splice(index, 1)
      for (const listener of this.#listeners) listener()
    }
  }

  /** Calls the listener whenever an overlay closes. Returns a function that unsubscribes. */
  onRemoved(listener: () => void): () => void {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  /** Runs the topmost action. Returns false when there is none. */
  run(): boolean {
    const action = this.#actions.at(-1)
    action?.run()
    return !!action
  }
}
