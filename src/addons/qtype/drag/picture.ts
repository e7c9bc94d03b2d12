import { ExpectedError } from '@/kernel/log'
import { fixWidth } from './images'
import { addElement } from './markup'

export interface Point {
  x: number
  y: number
}

/**
 * A loaded background image with a layer for what stands on it. Points are in the image's natural
 * pixels and are laid out as percentages, so they stay in place at any size, even while hidden.
 */
export class Picture {
  readonly image: HTMLImageElement
  /** Exactly as large as the image. */
  readonly stage: HTMLElement
  readonly width: number
  readonly height: number

  constructor(area: HTMLElement) {
    const image = area.querySelector<HTMLImageElement>('img.dropbackground')
    if (!image) throw new ExpectedError('The question has no background image.')
    this.image = image
    this.width = image.naturalWidth
    this.height = image.naturalHeight
    this.stage = addElement(area, 'div', 'qxa-drag-stage')
    image.draggable = false
    fixWidth(image)
    image.replaceWith(this.stage)
    this.stage.append(image)
  }

  /** The shown width divided by the natural width; 0 while hidden. */
  get proportion(): number {
    return this.image.getBoundingClientRect().width / this.width
  }

  /** Moves one of the site's layers over the image, or makes it. */
  addLayer(area: HTMLElement, className: string): HTMLElement {
    const layer = area.querySelector<HTMLElement>(`div.${className}`)
    return layer ? this.stage.appendChild(layer) : addElement(this.stage, 'div', className)
  }

  /** Sets the `--x` and `--y` by which the style sheet positions an element. */
  position(element: HTMLElement, { x, y }: Point) {
    element.style.setProperty('--x', `${(100 * x) / this.width}%`)
    element.style.setProperty('--y', `${(100 * y) / this.height}%`)
  }

  /** The image's pixel under a point of the viewport; nothing when that lies outside. */
  pointAt(client: Point): Point | undefined {
    const { left, top } = this.image.getBoundingClientRect()
    const { proportion } = this
    const x = Math.round((client.x - left) / proportion)
    const y = Math.round((client.y - top) / proportion)
    return this.contains({ x, y }) ? { x, y } : undefined
  }

  contains({ x, y }: Point): boolean {
    return x >= 0 && y >= 0 && x <= this.width && y <= this.height
  }
}

/** Reads "120,45". */
export function parsePoint(text: string): Point | undefined {
  const [x, y] = text.split(',').map(parseFloat)
  return Number.isFinite(x + y) ? { x, y } : undefined
}
