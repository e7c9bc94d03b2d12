/** Keeps the style sheets of a text, but lets them count inside the text only. */
export function confineStyles(content: HTMLElement) {
  for (const element of [...content.querySelectorAll('style')].reverse()) {
    const sheet = new CSSStyleSheet()
    sheet.replaceSync(element.textContent)
    // Written anew, no rule can close the scope before its end.
    const rules = [...sheet.cssRules].map(({ cssText }) => cssText)
    element.textContent = `@scope {\n${rules.join('\n')}\n}`
    content.prepend(element)
  }
}
