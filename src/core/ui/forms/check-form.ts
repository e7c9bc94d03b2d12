const requiredText = ':is(textarea, input:not([type=password])):required'

/**
 * Validates the form of a submit event. When it is invalid, focuses the first invalid field, where
 * `v-qx-input-errors` shows the message. Blanks do not fill a required field.
 */
export function checkForm({ target }: Pick<Event, 'target'>): boolean {
  const form = target as HTMLFormElement
  for (const field of form.querySelectorAll<HTMLInputElement>(requiredText)) {
    if (!field.value || field.value.trim()) continue
    field.value = ''
    field.dispatchEvent(new Event('input', { bubbles: true }))
  }
  const invalidField = form.querySelector<HTMLElement>(':is(input, select, textarea):invalid')
  invalidField?.focus({ preventScroll: true })
  // Centred, so that its label and message are visible too.
  invalidField?.scrollIntoView({ block: 'center' })
  return !invalidField
}
