export interface Point {
  x: number
  y: number
}

export interface Size {
  width: number
  height: number
}

/** The image's transform: a scale, and the offset of its centre from the viewport's. */
export interface Zoom extends Point {
  scale: number
}

const maxScale = 8

export const unzoomed: Zoom = { scale: 1, x: 0, y: 0 }

/**
 * Scales the image so that the point at `from` ends up at `to`, both relative to the viewport's
 * centre.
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

/** Clamps the offset so that the image covers as much of the viewport as it can. */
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

/** The centroid of the touch points and their mean distance from it (1 for a single point). */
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
