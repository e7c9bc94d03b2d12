import type { Services } from '@/kernel/services'
import type { Site } from '../sites/site'
import { isOnlineAddress } from '../files/addresses'
import { extractUrlsFromCSS } from '../util/html'
import { isDownloadableUrl, isPluginFileUrl } from '../util/urls'

export interface ExternalContentOptions {
  /** The current site unless told otherwise. */
  siteId?: string
  /** Who the files belong to. */
  component?: string
  componentId?: string | number
}

/** Attributes from which the browser loads as soon as the element stands on the page. */
const loadingAttributes = ['src', 'poster', 'background', 'style']

/** Where an address waits until it is decided what is shown in its place. */
const held = (attribute: string) => `target-${attribute}`

const mayLoad = /url\(|src\(|image-set\(|\\/i

/**
 * Takes the addresses out of a text that does not stand on the page yet, so that nothing loads from
 * them. Answers the elements that `showExternalContent` has to see to.
 */
export function holdExternalContent(content: Element): Element[] {
  const elements = new Set<Element>(content.querySelectorAll('a[href]'))
  for (const attribute of loadingAttributes) {
    for (const element of content.querySelectorAll(`[${attribute}]:not(iframe)`)) {
      const value = element.getAttribute(attribute) ?? ''
      if (attribute === 'style' && !mayLoad.test(value)) continue
      element.setAttribute(held(attribute), value)
      element.removeAttribute(attribute)
      elements.add(element)
    }
  }
  for (const sheet of content.querySelectorAll('style')) {
    if (!mayLoad.test(sheet.textContent)) continue
    sheet.setAttribute(held('rules'), sheet.textContent)
    sheet.textContent = ''
    elements.add(sheet)
  }
  return [...elements]
}

/**
 * Decides from where an element gets its file, and only then lets it load. Files of a site that
 * forbids downloads disappear.
 */
export async function showExternalContent(
  qx: Services,
  element: Element,
  { siteId }: ExternalContentOptions = {},
): Promise<void> {
  const site = await qx.$qxSitesManager.getSite(siteId).catch(() => undefined)
  if (element.localName === 'a') {
    const address = element.getAttribute('href') ?? ''
    if (isDownloadableUrl(address)) show(element, 'href', choose(site, address))
    return
  }
  for (const attribute of ['src', 'poster', 'background']) {
    const address = element.getAttribute(held(attribute))
    if (address !== null) show(element, attribute, choose(site, address))
  }
  const style = element.getAttribute(held('style'))
  if (style !== null) element.setAttribute('style', chooseInRules(site, style))
  const rules = element.getAttribute(held('rules'))
  if (rules !== null) element.textContent = chooseInRules(site, rules)
}

/** The address to use for a file; none when the site does not give it away. */
function choose(site: Site | undefined, address: string): string | undefined {
  if (!site || !isOnlineAddress(address)) return address
  if (isPluginFileUrl(address) && !site.canDownloadFiles()) return undefined
  return site.fixPluginfileURL(address)
}

function chooseInRules(site: Site | undefined, rules: string): string {
  return extractUrlsFromCSS(rules).reduce(
    (changed, address) => changed.replaceAll(address, () => choose(site, address) ?? ''),
    rules,
  )
}

function show(element: Element, attribute: string, address: string | undefined) {
  if (address === undefined) {
    element.remove()
  } else if (element.localName === 'source' && attribute === 'src') {
    // Players look at a source once, when it is put in.
    const source = document.createElement('source')
    source.type = element.getAttribute('type') ?? ''
    source.src = address
    element.before(source)
  } else {
    element.setAttribute(attribute, address)
  }
}
