import { cssEscape } from '@/core/util/html'

/** Attribute selectors on URLs would leak a token in them, one character per request. */
const urlAttributeSelector = /\[([^\]|=]*\|)?(?=(background|href|poster|src|style)\b)/gi

/** `attr()` turns a URL with a token into text, whose width container queries can measure. */
const attrFunction = /attr\(/gi

/** The picker of a customisable select is in the top layer, which containment does not clip. */
const selectPicker = /::picker\(/gi

/**
 * `@scope` does not confine these: they would replace the application's custom properties, fonts and
 * animations. A font with a `unicode-range` per letter would also leak what the user types.
 */
const globalAtRule = /@(property|font-face|(-webkit-)?keyframes qx-)/g

/** Rewrites a style sheet so that it applies only inside the text that contains it. */
export function confine(css: string): string {
  const sheet = new CSSStyleSheet()
  sheet.replaceSync(css)
  // Parsed and serialised again, no stray brace can close the scope early.
  const rules = [...sheet.cssRules].map(({ cssText }) => cssText).join('\n')
  const harmless = disableAttr(rules)
    .replace(urlAttributeSelector, '$&no-')
    .replace(selectPicker, '::no-picker(')
    .replace(globalAtRule, '@none')
  return `@scope {\n${harmless}\n}`
}

/** Renames `attr()` to an unknown function, which invalidates its declaration. */
function disableAttr(css: string): string {
  return css.replace(cssEscape, unescapeLetter).replace(attrFunction, 'none(')
}

/** Escaped letters could hide a name. Other characters change their meaning when unescaped. */
function unescapeLetter(escape: string, hex: string | undefined, character: string): string {
  const unescaped = hex ? String.fromCharCode(parseInt(hex, 16)) : character
  return /[a-z]/i.test(unescaped) ? unescaped : escape
}

/** Keeps a text's style sheets and style attributes, minus what reaches outside the text. */
export function confineStyles(content: HTMLElement) {
  for (const element of [...content.querySelectorAll('style')].reverse()) {
    element.textContent = confine(element.textContent)
    content.prepend(element)
  }
  for (const element of content.querySelectorAll('[style]')) {
    const style = element.getAttribute('style') ?? ''
    const harmless = disableAttr(style)
    if (harmless !== style) element.setAttribute('style', harmless)
  }
}
