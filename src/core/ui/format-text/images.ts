import type { Services } from '@/kernel/services'
import type { ExternalContentOptions } from '../external-content'
import { letShrink } from './image-size'

/** Pixels, for a text that has not been laid out yet. */
const assumedTextWidth = 100

/** Pixels; an image that is lower draws a line, and would only be covered by the button. */
const leastViewedHeight = 16

/**
 * Wraps each image in a container for the image viewer's button. Returns the function that, once the
 * text is attached, lets its images shrink, and adds the button to those wider than the text.
 */
export function adaptImages(
  qx: Services,
  text: HTMLElement,
  options: ExternalContentOptions,
  offersViewer: boolean,
): (shown: HTMLElement) => void {
  const images = [...text.querySelectorAll<HTMLImageElement>('img:not([usemap])')].map((image) => {
    const address = image.getAttribute('src') ?? ''
    return { image, container: offersViewer ? wrapImage(image) : undefined, address }
  })
  return (shown) => {
    for (const { image, container, address } of images) {
      const findAskedWidth = letShrink(image)
      image.addEventListener('load', () => {
        const textWidth = shown.parentElement?.offsetWidth || assumedTextWidth
        const isLine = image.naturalHeight < leastViewedHeight
        if (!container || container.childElementCount > 1 || isLine) return
        if (findAskedWidth() <= textWidth) return
        container.append(makeViewerLink(qx, address, options, image.alt))
      })
    }
  }
}

function wrapImage(image: HTMLImageElement): HTMLElement {
  const container = image.ownerDocument.createElement('span')
  container.className = 'qx-adapted-img-container'
  image.replaceWith(container)
  container.append(image)
  return container
}

function makeViewerLink(
  qx: Services,
  address: string,
  options: ExternalContentOptions,
  description: string,
): HTMLElement {
  const link = document.createElement('a')
  link.href = '#'
  link.role = 'button'
  link.className = 'qx-image-viewer-icon'
  link.ariaLabel = qx.$qxLang.instant('qx.core.openfullimage')
  link.addEventListener('click', (event) => {
    event.preventDefault()
    event.stopPropagation()
    qx.$qxOverlays.showImage({ url: address, alt: description, ...options })
  })
  return link
}
