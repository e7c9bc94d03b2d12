/**
 * Validates the form of a submit event. When it is invalid, focuses the first invalid field, where
 * `v-qx-input-errors` shows the message.
 */
export function checkForm({ target }: Event): boolean {
  const form = target as HTMLFormElement
  const invalidField = form.querySelector<HTMLElement>(':is(input, select, textarea):invalid')
  invalidField?.focus({ preventScroll: true })
  // Centred, so that its label and message are visible too.
  invalidField?.scrollIntoView({ block: 'center' })
  return !invalidField
}
