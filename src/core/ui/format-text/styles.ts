import { cssEscape } from '@/core/util/html'

/**
 * What would tell a style sheet of the addresses on the page. They may hold the user's token, which the
 * sheet could send away letter by letter in the addresses of its own pictures.
 */
const readsAddress =
  /\[([^\]|=]*\|)?(?=(background|href|poster|src|style)\b)|\battr\((?!\s*data-)/gi

/**
 * No scope holds these back: the variables, fonts and animations of the application would change, too.
 * A font that is loaded letter by letter would tell what the user types.
 */
const definesForAll = /@(property|font-face|(-webkit-)?keyframes qx-)/g

/** A style sheet whose rules count only inside the text that it is part of. */
export function confine(css: string): string {
  const sheet = new CSSStyleSheet()
  sheet.replaceSync(css)
  // Written anew, no rule can close the scope before its end.
  const rules = [...sheet.cssRules].map(({ cssText }) => cssText).join('\n')
  const harmless = rules
    .replace(cssEscape, showLetter)
    .replace(readsAddress, '$&no-')
    .replace(definesForAll, '@none')
  return `@scope {\n${harmless}\n}`
}

/** Escaped letters could hide a name. Other characters mean something else without a backslash. */
function showLetter(found: string, code: string | undefined, character: string): string {
  const shown = code ? String.fromCharCode(parseInt(code, 16)) : character
  return /[a-z]/i.test(shown) ? shown : found
}

/** Keeps the style sheets of a text, but lets them count inside the text only. */
export function confineStyles(content: HTMLElement) {
  for (const element of [...content.querySelectorAll('style')].reverse()) {
    element.textContent = confine(element.textContent)
    content.prepend(element)
  }
}
