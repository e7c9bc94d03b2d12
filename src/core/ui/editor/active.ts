/** Scripts with another type, such as "math/tex", are data. */
const runningScript = /^$|module|importmap|speculationrules|(java|ecma|live|j)script/i

/** Also in the list of values of an SVG animation. */
const scriptUrl = /(^|;)(javascript|vbscript|data:text\/html)/i
const ignoredInUrl = /[\u0000-\u0020]/g

/** Removes scripts, event handlers and whatever else would run on the site. */
export function removeActive(content: ParentNode) {
  for (const element of content.querySelectorAll('*')) {
    const isScript = element.localName === 'script'
    if (isScript && runningScript.test(element.getAttribute('type') ?? '')) element.remove()
    for (const { name, value } of [...element.attributes]) {
      const isActive = /^on|^srcdoc$/i.test(name) || scriptUrl.test(value.replace(ignoredInUrl, ''))
      if (isActive) element.removeAttribute(name)
    }
    if (element instanceof HTMLTemplateElement) removeActive(element.content)
  }
}
