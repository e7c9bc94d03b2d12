import { held } from '@/core/ui/external-content'
import { findAll } from './markup'

/**
 * Waits for the background and the items' images. An item whose image failed shows its description
 * instead. Only a background is indispensable.
 */
export async function waitForImages(area: HTMLElement, hasBackground: boolean) {
  const background = area.querySelector<HTMLImageElement>('img.dropbackground')
  const [isUsable, ...haveLoaded] = await Promise.all([
    !hasBackground || (!!background && whenSettled(background, area)),
    ...findAll<HTMLImageElement>(area, '.draghome img').map(async (image) => {
      const place = image.parentElement
      const hasLoaded = await whenSettled(image, area)
      if (hasLoaded) {
        fixWidth(image)
      } else {
        image.remove()
        place?.append(image.alt || '?')
      }
      return hasLoaded
    }),
  ])
  return { isUsable, isWhole: isUsable && !haveLoaded.includes(false) }
}

/** An SVG image without a width fills a block, but collapses in a box that fits its content. */
export function fixWidth(image: HTMLImageElement) {
  if (image.matches('[width], [height], [style]')) return
  image.width = Math.max(image.offsetWidth, image.naturalWidth)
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
