import createDOMPurify from 'dompurify'
import { escapeMarkupInCSS } from '@/core/util/html'
import { wouldClobber } from './clobbering'
import { escapeInventedTags } from './markup'
import { standInFor } from './stand-ins'
import { expandUses } from './svg-uses'

/** Attributes that operate elements outside the text, or load images past the file pool. */
const forbiddenAttributes = [
  'command',
  'commandfor',
  'form',
  'popover',
  'popovertarget',
  'popovertargetaction',
  'sizes',
  'srcset',
]

/** A `url(…)` that leads out of the document. A backslash counts as one, since a CSS escape can hide it. */
const externalSvgReference = /url\((?!\s*["']?#)|\\/i

/** What an SVG `<image>` may show. Its address does not go through the file pool: the browser would fetch any other. */
const embeddedPicture = /^data:image\//i

function isExternalSvgReference({ localName }: SVGElement, name: string, value: string): boolean {
  const isImageLink = localName === 'image' && /^(xlink:)?href$/.test(name)
  if (isImageLink && !embeddedPicture.test(value)) return true
  return name !== 'style' && externalSvgReference.test(value)
}

/** A value that could end a comment or an element if it were parsed in a different context. */
const riskyValue = /[-!\]]>|<\//

/**
 * Removes what could turn into markup when sanitised content is serialised and parsed again (mutation
 * XSS). Content that goes into the page as nodes can keep it.
 */
export function removeRiskyValues(content: Element) {
  for (const element of content.querySelectorAll('*')) {
    for (const { name, value } of [...element.attributes]) {
      if (riskyValue.test(value)) element.removeAttribute(name)
    }
  }
}

/** Whether an iframe may show a URL. A page of our own origin could do all that the application can. */
function isCrossOriginPage(url: string): boolean {
  if (!URL.canParse(url, location.href)) return false
  const { protocol, origin } = new URL(url, location.href)
  return /^https?:$/.test(protocol) && origin !== location.origin
}

/**
 * Creates the one sanitiser for a site's HTML. It removes scripts and the application's own elements,
 * keeps what authors write (forms, media, iframes, styles), and returns an element of an inert
 * document, where nothing loads. Before that is serialised, it needs `removeRiskyValues`. `resolve`
 * makes a frame's relative address absolute.
 */
export function createSanitiser(
  ownScheme: string,
  resolve: (address: string) => string,
): (html: string) => HTMLElement {
  const purifier = createDOMPurify(window)
  const schemes = `https?|ftp|mailto|tel|geo|sms|webcal|file|filesystem|blob|${ownScheme}`
  /** Values of the current element that DOMPurify does not see, by attribute. */
  const withheld = new Map<string, string>()
  purifier.setConfig({
    // In MathML, <none> is an empty sub- or superscript. `expandUses` replaces every <use>.
    ADD_TAGS: ['iframe', 'none', 'use'],
    ADD_ATTR: ['allowfullscreen', 'autocorrect', 'frameborder', 'hspace', 'scrolling', 'vspace'],
    ALLOWED_URI_REGEXP: new RegExp(`^(?:(?:${schemes}):|[^a-z]|[a-z+.-]+(?:[^a-z+.\\-:]|$))`, 'i'),
    FORBID_ATTR: forbiddenAttributes,
    FORBID_TAGS: ['feimage'],
    FORCE_BODY: true,
    RETURN_DOM: true,
    // DOMPurify's own clobbering check ignores the element and drops name="title" or id="links".
    SANITIZE_DOM: false,
  })
  purifier.addHook('uponSanitizeElement', (node) => {
    // DOMPurify drops an iframe or style sheet whose raw text looks like markup, such as a link for browsers
    // without frames, the old comment marks around a sheet, or an SVG image in a `url(…)`.
    if (node instanceof HTMLIFrameElement) node.textContent = ''
    if (node instanceof HTMLStyleElement)
      node.textContent = escapeMarkupInCSS(node.textContent.replace(/^\s*<!--/gm, ''))
    const standIn = node instanceof Element && standInFor(node)
    // Inserted after the node, since DOMPurify then sanitises the stand-in in its turn.
    if (standIn) node.parentNode?.insertBefore(standIn, node.nextSibling)
  })
  purifier.addHook('uponSanitizeAttribute', (element, attribute) => {
    const { attrName: name, attrValue: value } = attribute
    if (element instanceof SVGElement && isExternalSvgReference(element, name, value)) {
      attribute.keepAttr = false
    }
    if (wouldClobber(element, name, value)) attribute.keepAttr = false
    // DOMPurify drops values such as "A --> B", so it gets them without these characters.
    if (/[<>]/.test(value)) {
      withheld.set(name, value)
      attribute.attrValue = value.replace(/[<>]/g, '_')
    }
  })
  purifier.addHook('afterSanitizeAttributes', (element) => {
    for (const [name, value] of withheld) {
      const attribute = element.getAttributeNode(name)
      if (attribute) attribute.value = value
    }
    withheld.clear()
    if (element.localName !== 'iframe') return
    const address = element.getAttribute('src')
    const absolute = address ? resolve(address) : ''
    if (isCrossOriginPage(absolute)) element.setAttribute('src', absolute)
    else element.remove()
  })
  return (html) => {
    const content = purifier.sanitize(escapeInventedTags(html)) as unknown as HTMLElement
    expandUses(content)
    return content
  }
}
