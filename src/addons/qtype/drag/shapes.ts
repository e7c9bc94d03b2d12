import type { Point } from './picture'

/** An SVG shape in the image's natural pixels, and the point at which its label is centred. */
export interface Shape {
  type: 'circle' | 'rect' | 'polygon'
  attributes: Record<string, number | string>
  anchor: Point
}

interface Size {
  width: number
  height: number
}

/** Reads a shape. Gives nothing if it is unknown, lies beyond the image, or has unreadable coordinates. */
export function readShape(name: string, coords: string, image: Size): Shape | undefined {
  if (name === 'circle') return readCircle(coords, image)
  if (name === 'rectangle') return readRectangle(coords, image)
  return name === 'polygon' ? readPolygon(coords, image) : undefined
}

/** "cx,cy;r". It may run past the right and bottom edges. */
function readCircle(coords: string, image: Size): Shape | undefined {
  const [cx, cy, r] = numbers(coords, /(\d+),(\d+);(\d+)/)
  if (!fits({ x: cx - r, y: cy - r }, image)) return undefined
  return { type: 'circle', attributes: { cx, cy, r }, anchor: { x: cx, y: cy } }
}

/** "x,y;width,height" */
function readRectangle(coords: string, image: Size): Shape | undefined {
  const [x, y, width, height] = numbers(coords, /(\d+),(\d+);(\d+),(\d+)/)
  if (!fits({ x: x + width, y: y + height }, image)) return undefined
  const anchor = { x: x + width / 2, y: y + height / 2 }
  return { type: 'rect', attributes: { x, y, width, height }, anchor }
}

/** "x1,y1;x2,y2;…" */
function readPolygon(coords: string, image: Size): Shape | undefined {
  const corners = coords
    .split(';')
    .map((part) => numbers(part, /^(\d+),(\d+)$/))
    .map(([x, y]) => ({ x, y }))
    .filter((corner) => fits(corner, image))
  if (corners.length < 3) return undefined
  const points = corners.map(({ x, y }) => `${x},${y}`).join(' ')
  const anchor = { x: middle(corners.map(({ x }) => x)), y: middle(corners.map(({ y }) => y)) }
  return { type: 'polygon', attributes: { points }, anchor }
}

function numbers(text: string, pattern: RegExp): number[] {
  return text.match(pattern)?.slice(1).map(Number) ?? []
}

/** Whether a point lies on the image. False if its coordinates could not be read. */
function fits({ x, y }: Point, { width, height }: Size): boolean {
  return x <= width && y <= height
}

function middle(values: number[]): number {
  return (Math.min(...values) + Math.max(...values)) / 2
}
