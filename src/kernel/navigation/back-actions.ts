/**
 * What lies above the screens and takes the user's way back first: open menus, popups and the like.
 * Whatever opened last is the first to go.
 */
export class BackActions {
  readonly #actions: { run: () => void }[] = []

  /** Answers a function that takes the action out again. */
  add(run: () => void): () => void {
    const action = { run }
    this.#actions.push(action)
    return () => {
      const index = this.#actions.indexOf(action)
      if (index >= 0) this.#actions.splice(index, 1)
    }
  }

  /** Answers false when nothing lies above the screens. */
  run(): boolean {
    const action = this.#actions.at(-1)
    action?.run()
    return !!action
  }
}
