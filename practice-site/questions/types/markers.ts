/*
 * Grades markers placed on a picture against zones that are given as coordinate strings. Each
 * marker has one field (c1, c2 and so on) holding all of its points, and parsePoints reads these
 * and the zones alike. missedZones goes from zones to markers and decides the grade and the zones
 * revealed at the end; strayMarkers goes from markers to zones and supplies the message about
 * wrong places.
 */
import { html } from '../../html.ts'
import {
  countBack,
  questionText,
  type QuestionBase,
  type QuestionType,
  type Response,
} from '../question-type.ts'

type Point = [x: number, y: number]

/** `coords` is "cx,cy;r", "x,y;width,height" or "x1,y1;x2,y2;…". `right` counts the markers from 1. */
interface Zone {
  right: number
  shape: 'circle' | 'rectangle' | 'polygon'
  coords: string
}

export interface MarkerQuestion extends QuestionBase {
  background: { url: string; alt: string }
  /** Without a `count` a marker can be placed any number of times. */
  markers: { text: string; count?: number }[]
  zones: Zone[]
}

/**
 * Missing or empty text gives no points. "10,20;30,40" gives [[10, 20], [30, 40]], and the circle
 * "50,60;15" gives [[50, 60], [15]], whose second entry has a single number.
 */
function parsePoints(text = ''): Point[] {
  const parts = text.split(';').filter(Boolean)
  return parts.map((part) => part.split(',').map(Number) as Point)
}

function contains({ shape, coords }: Zone, [x, y]: Point): boolean {
  const points = parsePoints(coords)
  // For a circle, a is the radius and b is undefined; for a rectangle they are width and height.
  // Points on the border of either shape count as inside.
  const [[x0, y0], [a, b]] = points
  if (shape === 'circle') return Math.hypot(x - x0, y - y0) <= a
  if (shape === 'rectangle') return x >= x0 && x <= x0 + a && y >= y0 && y <= y0 + b
  // Ray casting: from inside, a ray crosses an odd number of edges.
  const crossed = points.filter(([x1, y1], index) => {
    // The remainder joins the last corner to the first, which closes the polygon.
    const [x2, y2] = points[(index + 1) % points.length]
    // An edge counts when its ends lie on different sides of the height y and it meets that height
    // to the right of x. The first condition also rules out horizontal edges, so the division
    // never has a zero divisor.
    return y1 > y !== y2 > y && x < x1 + ((y - y1) * (x2 - x1)) / (y2 - y1)
  })
  return crossed.length % 2 === 1
}

function centreOf({ shape, coords }: Zone): Point {
  const points = parsePoints(coords)
  const [[x, y], [width, height]] = points
  if (shape === 'circle') return [x, y]
  if (shape === 'rectangle') return [x + width / 2, y + height / 2]
  // The mean of the corners, rounded: "0,0;10,0;10,5" gives [7, 2].
  const mean = (axis: 0 | 1) => points.reduce((sum, point) => sum + point[axis], 0) / points.length
  return [Math.round(mean(0)), Math.round(mean(1))]
}

const fields = ({ markers }: MarkerQuestion) => markers.map((_, index) => `c${index + 1}`)

/** The zones that hold no marker of the right kind. */
function missedZones({ zones }: MarkerQuestion, response: Response): Zone[] {
  return zones.filter(
    (zone) => !parsePoints(response[`c${zone.right}`]).some((point) => contains(zone, point)),
  )
}

/** The labels of the markers that stand outside all of their zones. */
function strayMarkers({ markers, zones }: MarkerQuestion, response: Response): string[] {
  // Yields one label per stray point, so a marker put in two wrong places is named twice. A marker
  // without any zone is stray wherever it stands.
  return markers.flatMap(({ text }, index) => {
    const own = zones.filter(({ right }) => right === index + 1)
    return parsePoints(response[`c${index + 1}`])
      .filter((point) => !own.some((zone) => contains(zone, point)))
      .map(() => text)
  })
}

export const dragMarkers: QuestionType<MarkerQuestion> = {
  fields,
  behaviour: countBack,
  validationError: 'Please place at least one marker on the image.',
  isComplete: (question, response) => fields(question).some((field) => !!response[field]),

  /** Placing more markers than there are zones lowers the grade. */
  grade(question, response) {
    const { length } = question.zones
    const placed = fields(question).flatMap((field) => parsePoints(response[field]))
    // Three zones all hit by four markers earn 3/4. Two of three zones hit by two markers earn
    // 2/3, because the divisor never falls below the number of zones.
    return (length - missedZones(question, response).length) / Math.max(length, placed.length)
  },

  rightResponse(question) {
    const entries = fields(question).map((field, index) => {
      // A marker with several zones gets one point in each; a marker with none gets an empty
      // string.
      const own = question.zones.filter(({ right }) => right === index + 1)
      return [field, own.map(centreOf).join(';')]
    })
    return Object.fromEntries(entries)
  },

  render(question, view) {
    const { text, background, markers } = question
    const homes = markers.map(
      ({ text }, index) => html`
        <span class="draghome choice${index + 1}"><span class="markertext">${text}</span></span>
      `,
    )
    const inputs = fields(question).map((field, index) => {
      const { count } = markers[index]
      const classes = `choices choice${index + 1} ${count ? `noofdrags${count}` : 'noofdrags1 infinite'}`
      return html`
        <input
          type="hidden"
          class="${classes}"
          id="${view.id(field)}"
          name="${view.name(field)}"
          value="${view.response[field]}"
        />
      `
    })
    const strays = view.isMarked ? strayMarkers(question, view.response).join(', ') : ''
    const wrongParts = html`
      <div class="wrongparts">Markers in the wrong place: ${strays}</div>
    `
    return html`
      ${questionText(text)}
      <div class="ddarea">
        <div class="droparea">
          <img class="dropbackground" src="${background.url}" alt="${background.alt}" />
        </div>
        <div class="dropzones"></div>
        <div class="markertexts"></div>
        <div class="dragitems">${homes}</div>
      </div>
      ${strays && wrongParts}
      <div class="ddform">${inputs}</div>
    `
  },

  /** A question that can no longer be changed reveals the zones that were missed. */
  initData(question, { response, isMarked, readonly }) {
    // While the question can still be changed the list stays empty, as the missed zones would give
    // away the answer.
    const revealed = isMarked && readonly ? missedZones(question, response) : []
    const dropzones = revealed.map(({ right, shape, coords }) => {
      return { markertext: question.markers[right - 1].text, shape, coords }
    })
    return { dropzones, readonly }
  },
}
