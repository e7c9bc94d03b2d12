/**
 * Binds the labels of a text to its own controls. The browser resolves `for` in the whole document, so
 * a label could operate a control of the application, or the same field in another copy of the screen.
 */
export function confineLabels(labels: HTMLLabelElement[], text: HTMLElement) {
  for (const label of labels) {
    const redirectClick = (event: MouseEvent) => {
      if (!label.control || text.contains(label.control)) return
      const own = text.querySelector<HTMLElement>(`#${CSS.escape(label.htmlFor)}`)
      if (own?.matches('input') && event.target === own) return
      event.preventDefault()
      own?.focus()
      own?.click()
    }
    label.addEventListener('click', redirectClick, { capture: true })
  }
}
