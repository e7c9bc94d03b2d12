export interface Point {
  x: number
  y: number
}

export interface Size {
  width: number
  height: number
}

/** How an image is shown: enlarged by `scale`, and its middle moved away from that of the area. */
export interface Zoom extends Point {
  scale: number
}

const maxScale = 8

export const unzoomed: Zoom = { scale: 1, x: 0, y: 0 }

/**
 * Enlarges the image so that what lay at one point of the area lies at another then. Points are
 * measured from the area's middle.
 */
export function zoomAt(zoom: Zoom, factor: number, from: Point, to = from): Zoom {
  const scale = Math.min(maxScale, Math.max(1, zoom.scale * factor))
  const growth = scale / zoom.scale
  return {
    scale,
    x: to.x - (from.x - zoom.x) * growth,
    y: to.y - (from.y - zoom.y) * growth,
  }
}

/** Moves the image back so far that it fills as much of the area as it can. */
export function confine({ scale, x, y }: Zoom, image: Size, area: Size): Zoom {
  const limit = (shift: number, length: number, room: number) => {
    const most = Math.max(0, (length * scale - room) / 2)
    return Math.min(most, Math.max(-most, shift))
  }
  return {
    scale,
    x: limit(x, image.width, area.width),
    y: limit(y, image.height, area.height),
  }
}

/** The middle of some fingers, and how far they are spread from it; one finger has nothing to spread. */
export function measureFingers(fingers: Point[]): Point & { spread: number } {
  const mean = (values: number[]) => values.reduce((sum, value) => sum + value, 0) / values.length
  const x = mean(fingers.map((finger) => finger.x))
  const y = mean(fingers.map((finger) => finger.y))
  return {
    x,
    y,
    spread: mean(fingers.map((finger) => Math.hypot(finger.x - x, finger.y - y))) || 1,
  }
}
