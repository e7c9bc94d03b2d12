import { cssEscape, escapeMarkupInCSS } from '@/core/util/html'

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

/** The elements around a page's text, which no scope contains: as a whole selector, and as ancestors in one. */
const pageSelector = /(^|, )(html|body|:root)(,|$)/
const pageAncestors = /(?<=^|, )((html|:root) (> )?)?(html|body|:root)(?= )/g
/** What the text's own box takes over from their rules. Layout and sizes are up to the application. */
const pageProperties = /^(--|background|color$|font-(family|style|weight)$)/

/**
 * Stands in for colours that a page does not set: in a layer, it gives way to them. The ground is white, or black
 * behind a light text.
 */
const pageColours = `@layer { :where(:scope) {
  color: black; background-color: lch(from currentcolor calc((75 - l) * infinity) 0 0);
  --qx-quiet-color: currentcolor;
  --qx-primary-color: color-mix(in srgb, currentcolor, #37f) } }`

/** Lets a page's rules for its root and body apply to the box of a text instead. */
function adoptPageRules(parent: CSSStyleSheet | CSSGroupingRule) {
  for (let index = parent.cssRules.length - 1; index >= 0; index--) {
    const rule = parent.cssRules[index]
    if (rule instanceof CSSConditionRule || rule instanceof CSSLayerBlockRule) adoptPageRules(rule)
    if (!(rule instanceof CSSStyleRule)) continue
    rule.selectorText = rule.selectorText.replace(pageAncestors, ':where(:scope)')
    if (!pageSelector.test(rule.selectorText)) continue
    const adopted = parent.cssRules[parent.insertRule(rule.cssText, index)] as CSSStyleRule
    adopted.selectorText = ':where(:scope)'
    const { style } = adopted
    for (const name of [...style]) if (!pageProperties.test(name)) style.removeProperty(name)
    // A `background` without a colour makes it transparent, but its picture may be missing.
    if (style.backgroundColor === 'initial') style.removeProperty('background-color')
    // The value of a custom property may have these words, too.
    const hasColours = [...style].some((name) => /^(background|color)/.test(name))
    if (hasColours) parent.insertRule(pageColours, index)
  }
}

/** Rewrites a style sheet so that it applies only inside the text that contains it. */
export function confine(css: string): string {
  const sheet = new CSSStyleSheet()
  sheet.replaceSync(css)
  adoptPageRules(sheet)
  // Parsed and serialised again, no stray brace can close the scope early.
  const rules = [...sheet.cssRules].map(({ cssText }) => cssText).join('\n')
  const harmless = escapeMarkupInCSS(disableAttr(rules))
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

/**
 * Keeps a text's style sheets and style attributes, minus what reaches outside the text. The sheets go to its start:
 * an `@scope` without a root applies to the parent of its `<style>` element.
 */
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
