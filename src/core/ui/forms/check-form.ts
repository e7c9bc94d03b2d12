/**
 * Whether the form that is being submitted is filled in as it should be. If not, the user is led to
 * the first field that is wrong; `v-qx-input-errors` tells there what is missing.
 */
export function checkForm({ target }: Event): boolean {
  const form = target as HTMLFormElement
  const wrong = form.querySelector<HTMLElement>(':is(input, select, textarea):invalid')
  wrong?.focus({ preventScroll: true })
  // In the middle, its label and its message are in sight, too.
  wrong?.scrollIntoView({ block: 'center' })
  return !wrong
}
