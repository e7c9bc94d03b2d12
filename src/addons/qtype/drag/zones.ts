import type { Picture } from './picture'
import { readShape, type Shape } from './shapes'

/** The regions that the site reveals, in a list or by zone number. */
export type SiteZones = SiteZone[] | Record<string, SiteZone>

interface SiteZone {
  /** HTML. */
  markertext?: string
  shape: string
  coords: string
}

const colours = [
  '#FFFFFF',
  '#B0C4DE',
  '#DCDCDC',
  '#D8BFD8',
  '#87CEFA',
  '#DAA520',
  '#FFD700',
  '#F0E68C',
]

/** Milliseconds for which a click on a label shows its zone opaque. */
const flashTime = 2000

/** Draws the zones over the picture, and centres their labels on them. */
export function drawZones(area: HTMLElement, picture: Picture, zones: SiteZones) {
  const entries = Object.entries(zones)
  if (!entries.length) return
  const drawing = picture.addLayer(area, 'dropzones').appendChild(
    svgElement('svg', {
      viewBox: `0 0 ${picture.width} ${picture.height}`,
      'aria-hidden': 'true',
    }),
  )
  const labels = picture.addLayer(area, 'markertexts')
  const flash = makeFlasher()
  for (const [index, [number, zone]] of entries.entries()) {
    const shape = readShape(zone.shape, String(zone.coords), picture)
    if (!shape) continue
    const drawn = drawing.appendChild(drawShape(shape, colours[index % colours.length]))
    const label = labels.querySelector<HTMLElement>(`.${CSS.escape(`markertext${number}`)}`)
    if (!label) continue
    label.classList.add('qxa-drag-centred')
    picture.position(label, shape.anchor)
    label.addEventListener('click', (event) => {
      event.stopPropagation()
      flash(drawn)
    })
  }
}

function drawShape({ type, attributes }: Shape, fill: string): SVGElement {
  return svgElement(type, { ...attributes, fill, 'fill-opacity': 0.5, stroke: 'black' })
}

/** Makes one shape at a time opaque for a moment. */
function makeFlasher(): (shape: SVGElement) => void {
  let opaque: SVGElement | undefined
  let timer: number | undefined
  const fade = () => opaque?.setAttribute('fill-opacity', '0.5')
  return (shape) => {
    clearTimeout(timer)
    fade()
    opaque = shape
    shape.setAttribute('fill-opacity', '1')
    timer = window.setTimeout(fade, flashTime)
  }
}

function svgElement(type: string, attributes: Shape['attributes']): SVGElement {
  const element = document.createElementNS('http://www.w3.org/2000/svg', type)
  for (const [name, value] of Object.entries(attributes)) element.setAttribute(name, String(value))
  return element
}
