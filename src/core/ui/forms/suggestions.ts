/**
 * Turns off the browser's suggestions, which would show the next user what this one has typed. Fields with an
 * `autocomplete` attribute, such as those of the sign-in, keep them. Covers fields in texts of sites, too.
 */
export function disableSuggestions() {
  document.addEventListener('focusin', (event) => {
    const [field] = event.composedPath()
    const isPlain = field instanceof HTMLInputElement && !field.hasAttribute('autocomplete')
    if (isPlain) field.autocomplete = 'off'
  })
}
