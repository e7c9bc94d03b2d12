import { cdp } from 'vitest/browser'

/** Puts a text into the focused field the way an IME or a touch keyboard does, and leaves it uncommitted. */
export async function compose(text: string) {
  // Typed by hand: the type of Vitest's browser provider would bring Node's types into the page.
  const session = cdp() as unknown as { send(method: string, params: object): Promise<unknown> }
  const caret = { selectionStart: text.length, selectionEnd: text.length }
  await session.send('Input.imeSetComposition', { text, ...caret })
}
