/** The content and buttons of a popup. */
export interface PopupContent {
  title?: string
  /** Shows a no-connection icon in place of the title. */
  isOffline?: boolean
  /** Plain text, or text with tags, which is shown as formatted text. */
  body?: string
  /** Whether the user can decline. */
  hasCancel?: boolean
  /** Gives OK the danger style and Cancel the focus. */
  destructive?: boolean
  okText?: string
  cancelText?: string
  /** Makes the popup a prompt, with this field. */
  input?: { type: string; placeholder?: string }
  cssClass?: string
}

/**
 * An open popup, awaitable and closable by code. Resolves to a string on OK (the prompt's input,
 * else empty) and to undefined on Cancel.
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
