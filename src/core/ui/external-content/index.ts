import { isPlatform } from '@ionic/vue'
import type { Services } from '@/kernel/services'
import { isOnlineAddress } from '@/core/files/addresses'
import { extractUrlsFromCSS, replaceUrlsInCSS } from '@/core/util/html'
import { isDownloadableUrl } from '@/core/util/urls'
import { confine } from '../format-text/styles'
import { chooseAddress, keepFile, type ExternalContentOptions, type FileUse } from './addresses'
import { placeSubtitles } from './subtitles'

export type { ExternalContentOptions }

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
 * Shows an element's files from the device where it has them, else from the site while the device
 * gets them for the next time. Only then does the element load anything. Files of a site that forbids
 * downloads disappear.
 */
export async function showExternalContent(
  qx: Services,
  element: Element,
  options: ExternalContentOptions = {},
): Promise<void> {
  if (element instanceof HTMLAnchorElement) return showLink(qx, element, options)
  if (element instanceof HTMLVideoElement) placeSubtitles(qx, element)
  const style = element.getAttribute(held('style'))
  const rules = element.getAttribute(held('rules'))
  await Promise.all([
    ...['src', 'poster', 'background'].map((name) => showFile(qx, element, name, options)),
    style && chooseInRules(qx, style, options).then((css) => element.setAttribute('style', css)),
    // Other addresses may have changed where its rules end.
    rules && chooseInRules(qx, rules, options).then((css) => (element.textContent = confine(css))),
  ])
}

async function showLink(qx: Services, link: HTMLAnchorElement, options: ExternalContentOptions) {
  const address = link.getAttribute('href') ?? ''
  if (!isDownloadableUrl(address)) return
  const chosen = await chooseAddress(qx, address, 'link', options)
  if (chosen === undefined) return link.remove()
  if (isOnlineAddress(chosen) && chosen !== address && qx.$qxFS.isAvailable()) {
    for (const tap of ['click', 'auxclick']) {
      link.addEventListener(tap, (event) => openCopy(qx, event, address, options), true)
    }
    return
  }
  link.setAttribute('href', chosen)
  if (isOnlineAddress(chosen)) link.addEventListener('click', () => keepFile(qx, address, options))
}

/**
 * Opens a file that the site gives only to its users. Their token, with which it has an address online,
 * would be told to other programs, and to the file itself where that is a page.
 */
async function openCopy(
  qx: Services,
  event: Event,
  address: string,
  { siteId, component, componentId }: ExternalContentOptions,
): Promise<void> {
  if (event.defaultPrevented || (event as MouseEvent).button > 1) return
  event.preventDefault()
  event.stopPropagation()
  const { $qxFilepool: pool, $qxSitesManager: sites, $qxUtil: util } = qx
  void util.showToast('qx.core.downloading', true)
  try {
    const site = await sites.getSite(siteId)
    await util.openFile(
      await pool.downloadUrl(site.getId(), address, false, component, componentId),
    )
  } catch (error) {
    util.showErrorModalDefault(error, 'qx.core.errordownloading')
  }
}

async function showFile(
  qx: Services,
  element: Element,
  attribute: string,
  options: ExternalContentOptions,
) {
  const address = element.getAttribute(held(attribute))
  if (address === null) return
  const use = attribute === 'src' ? useOf(element) : 'image'
  const chosen = await chooseAddress(qx, address, use, options)
  if (chosen === undefined) return element.remove()
  if (element instanceof HTMLSourceElement) addSource(element, chosen)
  else element.setAttribute(attribute, chosen)

  const player = use === 'medium' && element.closest<HTMLMediaElement>('audio, video')
  if (!player || !isOnlineAddress(chosen)) return
  player.addEventListener('play', () => {
    // Of several formats the device needs only the one that it plays.
    if (player.currentSrc === new URL(chosen).href) keepFile(qx, address, options)
  })
}

function useOf({ localName }: Element): FileUse {
  if (localName === 'track') return 'subtitles'
  return ['audio', 'source', 'video'].includes(localName) ? 'medium' : 'image'
}

/** Players look at a source once, when it is put in. */
function addSource(given: HTMLSourceElement, address: string) {
  const source = document.createElement('source')
  // Android plays these films, but does not know that it can.
  const isUnknown = given.type === 'video/quicktime' && isPlatform('android')
  source.type = isUnknown ? 'video/mp4' : given.type
  source.src = address
  given.before(source)
}

async function chooseInRules(
  qx: Services,
  rules: string,
  options: ExternalContentOptions,
): Promise<string> {
  const addresses = [...new Set(extractUrlsFromCSS(rules))]
  const chosen = await Promise.all(
    addresses.map((address) => chooseAddress(qx, address, 'image', options)),
  )
  return replaceUrlsInCSS(rules, (address) => chosen[addresses.indexOf(address)] ?? '')
}
