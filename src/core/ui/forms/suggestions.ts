/**
 * Browsers store what is typed into a field, and suggest it to whoever comes next. Here only a field that
 * names its kind by `autocomplete` gets suggestions, such as those of the sign-in. Texts of sites have fields, too.
 */
export function disableSuggestions() {
  document.addEventListener('focusin', (event) => {
    const [field] = event.composedPath()
    const isPlain = field instanceof HTMLInputElement && !field.hasAttribute('autocomplete')
    if (isPlain) field.autocomplete = 'off'
  })
}
