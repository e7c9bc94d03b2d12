import { isPlatform } from '@ionic/vue'
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { qxCoreDownloaded } from '@/core/constants'
import { isOnlineAddress } from '@/core/files/addresses'
import { getRevisionFromUrl } from '@/core/filepool/ids'
import { extractUrlsFromCSS, replaceUrlsInCSS } from '@/core/util/html'
import { settleAll } from '@/core/util/promises'
import { isDownloadableUrl } from '@/core/util/urls'
import { confine } from '../format-text/styles'
import { chooseAddress, keepFile, type ExternalContentOptions, type FileUse } from './addresses'
import { placeSubtitles } from './subtitles'

export type { ExternalContentOptions }

/** The attributes that start a request, with the elements on which they do. */
const loadingAttributes = {
  src: 'audio, img, input[type=image i], source, track, video',
  poster: 'video',
  background: 'table, tbody, td, tfoot, th, thead, tr',
  style: '*',
}

/** SVG links may have an `xlink:href`. */
const links = ':is(a, area)[*|href]'

/** The attribute that holds a URL until the file pool has resolved it. */
export const held = (attribute: string) => `target-${attribute}`

const mayLoad = /url\(|src\(|image-set\(|\\/i

/**
 * Moves the URLs of inert content out of their attributes, so that nothing loads when it is
 * attached. Returns the elements to pass to `showExternalContent`.
 */
export function holdExternalContent(content: Element): Element[] {
  const elements = new Set<Element>(content.querySelectorAll(links))
  for (const [attribute, loaders] of Object.entries(loadingAttributes)) {
    for (const element of content.querySelectorAll(`[${attribute}]:not(iframe)`)) {
      const value = element.getAttribute(attribute) ?? ''
      if (attribute === 'style' && !mayLoad.test(value)) continue
      element.removeAttribute(attribute)
      if (!element.matches(loaders)) continue
      element.setAttribute(held(attribute), value)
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
 * Resolves an element's URLs through the file pool: the local copy if there is one, otherwise the
 * site's while the pool downloads it. Removes the element if its site forbids downloads.
 */
export async function showExternalContent(
  qx: Services,
  element: Element,
  options: ExternalContentOptions = {},
): Promise<void> {
  if (element.matches(links)) return showLink(qx, element, options)
  if (element instanceof HTMLVideoElement) placeSubtitles(qx, element)
  const style = element.getAttribute(held('style'))
  const rules = element.getAttribute(held('rules'))
  await Promise.all([
    ...['src', 'poster', 'background'].map((name) => showFile(qx, element, name, options)),
    style && chooseInRules(qx, style, options).then((css) => element.setAttribute('style', css)),
    // Confined again, because a replaced URL may change how the sheet parses.
    rules && chooseInRules(qx, rules, options).then((css) => (element.textContent = confine(css))),
  ])
}

async function showLink(qx: Services, link: Element, options: ExternalContentOptions) {
  const attribute = link.hasAttribute('href') ? 'href' : 'xlink:href'
  const address = link.getAttribute(attribute) ?? ''
  if (!isDownloadableUrl(address)) return
  const chosen = await chooseAddress(qx, address, 'link', options)
  if (chosen === undefined) return link.remove()
  if (chosen !== address && qx.$qxFS.isAvailable()) {
    if (!isOnlineAddress(chosen)) link.setAttribute(attribute, chosen)
    link.setAttribute(held('href'), address)
    for (const tap of ['click', 'auxclick']) {
      link.addEventListener(tap, (event) => openCopy(qx, event, address, options), true)
    }
    return
  }
  link.setAttribute(attribute, chosen)
  if (isOnlineAddress(chosen)) link.addEventListener('click', () => keepFile(qx, address, options))
}

/**
 * Opens the pool's copy of a file, downloading it if there is none or a newer version. The online URL of a
 * protected file would reveal the token to other programs, and to the file itself if that is a page.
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
  try {
    const id = (await sites.getSite(siteId)).getId()
    const state = await pool.getFileStateByUrl(id, address)
    if (state !== qxCoreDownloaded) void util.showToast('qx.core.downloading', true)
    const copy = await pool
      .downloadUrl(id, address, false, component, componentId)
      .catch((error) =>
        pool
          .getInternalUrlByUrl(id, address)
          .catch(ignore('find an older copy', () => Promise.reject(error))),
      )
    await util.openFile(copy)
  } catch (error) {
    util.showErrorModalDefault(error, 'qx.core.errordownloading')
  }
}

/** Fetches files of a shown text anew, if their URL has no revision that would tell a new version. */
export async function refreshFiles(
  qx: Services,
  text: Element,
  options: ExternalContentOptions,
): Promise<void> {
  const { $qxFilepool: pool, $qxSitesManager: sites } = qx
  const refresh = async (element: Element) => {
    const address = element.getAttribute(held('src')) ?? element.getAttribute(held('href')) ?? ''
    if (!isDownloadableUrl(address) || getRevisionFromUrl(address)) return
    const site = await sites.getSite(options.siteId)
    await pool.invalidateFileByUrl(site.getId(), address)
    // Reloads no video, which may be playing.
    if (element.localName === 'img') await showFile(qx, element, 'src', options)
  }
  const elements = text.querySelectorAll(`[${held('src')}], [${held('href')}]`)
  await settleAll([...elements].map(refresh))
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
    // Of several sources, download only the one that is playing.
    if (player.currentSrc === new URL(chosen).href) keepFile(qx, address, options)
  })
}

export function useOf({ localName }: Element): FileUse {
  if (localName === 'track') return 'subtitles'
  return ['audio', 'source', 'video'].includes(localName) ? 'medium' : 'image'
}

/** Inserts a new <source>, since a media element reads one only when it is inserted. */
function addSource(given: HTMLSourceElement, address: string) {
  const source = document.createElement('source')
  // Android plays QuickTime files, but rejects the MIME type.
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
    addresses.map((address) => chooseAddress(qx, address, 'css', options)),
  )
  return replaceUrlsInCSS(rules, (address) => chosen[addresses.indexOf(address)] ?? '')
}
