import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { guessExtensionFromUrl } from '@/core/files/mime'
import { isPluginFileUrl } from '@/core/util/urls'
import type { ExternalContentOptions } from '../external-content'
import { chooseAddress } from '../external-content/addresses'
import { findFrameSource, frameFeatures } from '../frames/frame-source'

/**
 * Removes `src` from a text's iframes. Returns the function that loads them, with the same sandbox and
 * permissions as `QxFrame`.
 */
export function holdFrames(
  qx: Services,
  text: HTMLElement,
  options: ExternalContentOptions,
): () => void {
  const held = [...text.querySelectorAll('iframe')].map((frame) => {
    const { href } = new URL(frame.getAttribute('src') ?? '', location.href)
    frame.removeAttribute('src')
    frame.allow = frameFeatures
    return { frame, href }
  })
  return () => {
    for (const { frame, href } of held)
      void show(qx, frame, href, options).catch(ignore('show a frame of a text'))
  }
}

async function show(
  qx: Services,
  frame: HTMLIFrameElement,
  href: string,
  options: ExternalContentOptions,
): Promise<void> {
  const chosen = isPluginFileUrl(href) ? await chooseAddress(qx, href, 'page', options) : href
  if (chosen === undefined) return frame.remove()
  const { address, sandbox } = await findFrameSource(qx, chosen)
  // Anybody can embed a file. Without a known type it may turn out to be a page, on our own origin.
  const isPdf = guessExtensionFromUrl(chosen.split('#')[0]) === 'pdf'
  if (sandbox !== undefined || !isPdf) frame.setAttribute('sandbox', sandbox ?? '')
  frame.src = address
}
