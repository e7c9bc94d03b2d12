/** What a popup shows, and how it asks. */
export interface PopupContent {
  title?: string
  /** Tells in place of the title that the connection is missing. */
  isOffline?: boolean
  /** Plain text, or text with tags, which is shown as formatted text. */
  body?: string
  /** Whether the user can decline. */
  hasCancel?: boolean
  okText?: string
  cancelText?: string
  /** Asks for one line of text. */
  input?: { type: string; placeholder?: string }
  cssClass?: string
}

/**
 * An open popup: a promise that code can settle, too, by closing it. Its answer is a text when the
 * user agreed (the one that was asked for, or an empty one), and nothing otherwise.
 */
export class Popup implements PromiseLike<string | undefined> {
  readonly id = Symbol()
  readonly #answer = Promise.withResolvers<string | undefined>()

  constructor(readonly content: PopupContent) {}

  close(answer?: string) {
    this.#answer.resolve(answer)
  }

  then<A = string | undefined, B = never>(
    closed?: ((answer: string | undefined) => A | PromiseLike<A>) | null,
    failed?: ((reason: unknown) => B | PromiseLike<B>) | null,
  ): Promise<A | B> {
    return this.#answer.promise.then(closed, failed)
  }
}
