import { held } from '@/core/ui/external-content'
import { findAll } from './markup'

/**
 * Waits for the background and the items' images. An item whose image failed shows its description
 * instead. Resolves false when the background failed.
 */
export async function waitForImages(area: HTMLElement, hasBackground: boolean): Promise<boolean> {
  const background = area.querySelector<HTMLImageElement>('img.dropbackground')
  const [hasLoaded] = await Promise.all([
    !hasBackground || (!!background && whenSettled(background, area)),
    ...findAll<HTMLImageElement>(area, '.draghome img').map(async (image) => {
      if (!(await whenSettled(image, area))) image.replaceWith(image.alt || '?')
    }),
  ])
  return hasLoaded
}

/** Resolves with whether the image has loaded. */
function whenSettled(image: HTMLImageElement, area: HTMLElement): Promise<boolean> {
  // An image without a source is "complete" too, also while the file pool is still choosing one.
  const awaitsSource = image.hasAttribute(held('src')) && !image.hasAttribute('src')
  if (image.complete && !awaitsSource) return Promise.resolve(image.naturalWidth > 0)
  image.loading = 'eager'
  return new Promise((resolve) => {
    const settle = () => {
      removal.disconnect()
      resolve(image.naturalWidth > 0)
    }
    // On a site that forbids downloads the image is removed, and fires no event.
    const removal = new MutationObserver(() => area.contains(image) || settle())
    removal.observe(area, { childList: true, subtree: true })
    image.addEventListener('load', settle)
    image.addEventListener('error', settle)
  })
}
