import type { Services } from '@/kernel/services'
import type { ExternalContentOptions } from '../external-content'

/** What a text that has no width yet is taken for. */
const assumedTextWidth = 100

/**
 * Puts every image into a frame of its own, where a button to its full size can lie on it. Answers
 * what offers that button in the element that shows the text then.
 */
export function adaptImages(
  qx: Services,
  text: HTMLElement,
  options: ExternalContentOptions,
): (shown: HTMLElement) => void {
  const images = [...text.querySelectorAll('img')].map((image) => {
    const address = image.getAttribute('src') ?? ''
    return { image, frame: frameImage(image), address }
  })
  return (shown) => {
    for (const { image, frame, address } of images) {
      const offerFullSize = () => {
        if (!isWiderThanText(image, shown) || frame.childElementCount > 1) return
        frame.append(makeViewerLink(qx, address, options, image.alt))
      }
      offerFullSize()
      image.addEventListener('load', offerFullSize)
    }
  }
}

function frameImage(image: HTMLImageElement): HTMLElement {
  const frame = image.ownerDocument.createElement('span')
  frame.className = 'qx-adapted-img-container'
  frame.style.float = image.style.float
  const names = [...image.classList]
  const side =
    names.find((name) => /right$/i.test(name)) ?? names.find((name) => /left$/i.test(name))
  if (side) frame.classList.add(side)
  image.replaceWith(frame)
  frame.append(image)
  return frame
}

function isWiderThanText(image: HTMLImageElement, text: HTMLElement): boolean {
  return widthOf(image) > (text.offsetWidth || assumedTextWidth)
}

/** The width that the text asks for, else the one that the image has once it is loaded. */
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
