import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { guessExtensionFromUrl } from '@/core/files/mime'
import { getAutomaticLimit, maxLimitedDuration } from '@/core/filepool/limits'
import { linkToFile } from '@/core/text/stand-ins'
import { isPluginFileUrl } from '@/core/util/urls'
import { showExternalContent, type ExternalContentOptions } from '../external-content'
import { chooseAddress } from '../external-content/addresses'
import { findFrameSource, frameFeatures } from '../frames/frame-source'
import { makeLink } from '../links/links'

/**
 * Removes `src` from a text's iframes. Returns the function that loads them, with the same sandbox and
 * permissions as `QxFrame`. A link takes the place of a file that is too large or cannot be had.
 */
export function holdFrames(
  qx: Services,
  text: HTMLElement,
  options: ExternalContentOptions,
): () => void {
  const held = [...text.querySelectorAll('iframe')].map((frame) => {
    const { href } = new URL(frame.getAttribute('src') ?? '', location.href)
    const link = linkToFile(frame)
    frame.removeAttribute('src')
    frame.allow = frameFeatures
    return { frame, href, link }
  })
  return () => {
    for (const { frame, href, link } of held) {
      void show(qx, frame, href, options).catch((failure) => {
        ignore('show a frame of a text')(failure)
        if (!link) return
        makeLink(qx, link, { captureLink: true })
        frame.replaceWith(link)
        void showExternalContent(qx, link, options)
      })
    }
  }
}

async function show(
  qx: Services,
  frame: HTMLIFrameElement,
  href: string,
  options: ExternalContentOptions,
): Promise<void> {
  const chosen = isPluginFileUrl(href) ? await chooseAddress(qx, href, 'page', options) : href
  if (chosen === undefined) return Promise.reject()
  const limits = { maxBytes: getAutomaticLimit(qx), timeout: maxLimitedDuration }
  const source = await findFrameSource(qx, chosen, limits)
  const { served } = source
  // Only a `QxFrame` answers a service worker.
  const { address, sandbox } = served?.site.needsWorker ? await served.assemble() : source
  // A file that is no PDF may turn out to be a page, which would run on our own origin.
  const isPdf = guessExtensionFromUrl(chosen.split('#')[0]) === 'pdf'
  if (sandbox !== undefined || !isPdf) frame.setAttribute('sandbox', sandbox ?? '')
  frame.src = address
}
