import createDOMPurify from 'dompurify'

/** Reaching out of the text: to other parts of the page, or to images that nobody has asked for. */
const forbiddenAttributes = [
  'command',
  'commandfor',
  'popover',
  'popovertarget',
  'popovertargetaction',
  'sizes',
  'srcset',
]

/** Drawings may refer to themselves, but not load anything. */
const loadsFromDrawing = /url\((?!\s*["']?#)|\\/i

/** Frames show other sites. On the application's own origin a page could do what the application can. */
function isForeignPage(address: string): boolean {
  if (!URL.canParse(address, location.href)) return false
  const { protocol, origin } = new URL(address, location.href)
  return /^https?:$/.test(protocol) && origin !== location.origin
}

/**
 * Makes the one reader of markup that comes from a site. It takes out all that runs or that belongs
 * to the application, keeps what people write (with forms, media, frames and styles), and answers
 * an element where nothing of it loads.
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
  })
  purifier.addHook('uponSanitizeAttribute', (element, attribute) => {
    const isDrawn = element instanceof SVGElement && attribute.attrName !== 'style'
    if (isDrawn && loadsFromDrawing.test(attribute.attrValue)) attribute.keepAttr = false
  })
  purifier.addHook('afterSanitizeAttributes', (element) => {
    if (element.localName === 'iframe' && !isForeignPage(element.getAttribute('src') ?? '')) {
      element.remove()
    }
  })
  return (html) => purifier.sanitize(html) as unknown as HTMLElement
}
