import type { Services } from '@/kernel/services'
import type { ExternalContentOptions } from '../external-content'
import { floatLike } from './floats'

/** Pixels, for a text that has not been laid out yet. */
const assumedTextWidth = 100

/**
 * Wraps each image in a container for the image viewer's button. Returns the function that, once the
 * text is attached, adds the button to images wider than the text.
 */
export function adaptImages(
  qx: Services,
  text: HTMLElement,
  options: ExternalContentOptions,
): (shown: HTMLElement) => void {
  const images = [...text.querySelectorAll('img')].map((image) => {
    const address = image.getAttribute('src') ?? ''
    return { image, container: wrapImage(image), address }
  })
  return (shown) => {
    for (const { image, container, address } of images) {
      const addViewerButton = () => {
        if (!isWiderThanText(image, shown) || container.childElementCount > 1) return
        container.append(makeViewerLink(qx, address, options, image.alt))
      }
      addViewerButton()
      image.addEventListener('load', addViewerButton)
    }
  }
}

function wrapImage(image: HTMLImageElement): HTMLElement {
  const container = image.ownerDocument.createElement('span')
  container.className = 'qx-adapted-img-container'
  floatLike(image, container)
  const names = [...image.classList]
  const side =
    names.find((name) => /right$/i.test(name)) ?? names.find((name) => /left$/i.test(name))
  if (side) container.classList.add(side)
  image.replaceWith(container)
  container.append(image)
  return container
}

function isWiderThanText(image: HTMLImageElement, text: HTMLElement): boolean {
  return widthOf(image) > (text.parentElement?.offsetWidth || assumedTextWidth)
}

/** The declared width in pixels, or else the natural width. */
function widthOf(image: HTMLImageElement): number {
  const asked = [image.style.width, image.getAttribute('width') ?? ''].find((width) =>
    /^\s*[\d.]+(px)?\s*$/.test(width),
  )
  return asked ? parseInt(asked, 10) : image.naturalWidth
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
