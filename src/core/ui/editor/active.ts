import { wouldClobberForm } from '@/core/text/clobbering'

/** The types of scripts that run. Scripts of other types, such as "math/tex", only hold data. */
const runningScript = /^$|module|importmap|speculationrules|(java|ecma|live|j)script/i

/** Finds script URLs, also in the list of values of an SVG animation. */
const scriptUrl = /(^|;)(javascript:|vbscript:|data:text\/html)/i
/** Attributes with text for people, which may begin with "JavaScript:". */
const readAttributes = ['alt', 'aria-label', 'label', 'placeholder', 'summary', 'title']
const ignoredInUrl = /[\u0000-\u0020]/g

/** Removes scripts, event handlers and whatever else would run on the site. */
export function removeActive(content: ParentNode) {
  uncoverForms(content)
  for (const element of content.querySelectorAll('*')) {
    const isScript = element.localName === 'script'
    if (isScript && runningScript.test(element.getAttribute('type') ?? '')) element.remove()
    for (const { name, value } of [...element.attributes]) {
      const isScriptUrl =
        !readAttributes.includes(name) && scriptUrl.test(value.replace(ignoredInUrl, ''))
      if (isScriptUrl || /^on|^srcdoc$/i.test(name)) element.removeAttribute(name)
    }
    if (element instanceof HTMLTemplateElement) removeActive(element.content)
  }
}

/** A field named "attributes" would hide the attributes of its form from `removeActive` (DOM clobbering). */
function uncoverForms(content: ParentNode) {
  for (const field of content.querySelectorAll(':is([id], [name]):not(form)')) {
    for (const name of ['id', 'name']) {
      if (wouldClobberForm(field, field.getAttribute(name) ?? '')) field.removeAttribute(name)
    }
  }
}
