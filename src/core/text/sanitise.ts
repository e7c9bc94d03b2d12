import createDOMPurify from 'dompurify'
import { wouldClobber } from './clobbering'

/** These operate elements outside the text, or load images behind the file pool's back. */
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

/** SVG attributes may refer to a fragment of the document, but load nothing. */
const externalSvgReference = /url\((?!\s*["']?#)|\\/i

/** A same-origin iframe could do everything that the application can. */
function isCrossOriginPage(url: string): boolean {
  if (!URL.canParse(url, location.href)) return false
  const { protocol, origin } = new URL(url, location.href)
  return /^https?:$/.test(protocol) && origin !== location.origin
}

/**
 * Creates the one sanitiser for a site's HTML. It removes scripts and the application's own elements,
 * keeps what authors write (forms, media, iframes, styles), and returns an element of an inert
 * document, where nothing loads.
 */
export function createSanitiser(ownScheme: string): (html: string) => HTMLElement {
  const purifier = createDOMPurify(window)
  const schemes = `https?|ftp|mailto|tel|geo|sms|file|filesystem|blob|${ownScheme}`
  purifier.setConfig({
    ADD_TAGS: ['iframe'],
    ADD_ATTR: ['allowfullscreen', 'frameborder', 'scrolling'],
    ALLOWED_URI_REGEXP: new RegExp(`^(?:(?:${schemes}):|[^a-z]|[a-z+.-]+(?:[^a-z+.\\-:]|$))`, 'i'),
    FORBID_ATTR: forbiddenAttributes,
    FORBID_TAGS: ['image', 'feimage'],
    FORCE_BODY: true,
    RETURN_DOM: true,
    // DOMPurify's own clobbering check ignores the element and drops name="title" or id="links".
    SANITIZE_DOM: false,
  })
  purifier.addHook('uponSanitizeAttribute', (element, attribute) => {
    const { attrName: name, attrValue: value } = attribute
    const isSvgAttribute = element instanceof SVGElement && name !== 'style'
    if (isSvgAttribute && externalSvgReference.test(value)) attribute.keepAttr = false
    if (wouldClobber(element, name, value)) attribute.keepAttr = false
  })
  purifier.addHook('afterSanitizeAttributes', (element) => {
    if (element.localName !== 'iframe') return
    if (!isCrossOriginPage(element.getAttribute('src') ?? '')) element.remove()
  })
  return (html) => purifier.sanitize(html) as unknown as HTMLElement
}
