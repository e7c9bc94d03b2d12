/*
 * Lets markers be put on any point of a picture, by pointer or keyboard, with the inputs' values
 * as the only lasting state. A move rewrites the value of the marker's choice, then draw()
 * discards all placed markers and builds them anew from the values. Marker objects, their elements
 * and the selection therefore last only until the next draw, and code that moves a marker has to
 * set the focus again afterwards.
 */
import type { Services } from '@/kernel/services'
import { addElement, classNumber, makeButton, makeDrag, nameOf } from './markup'
import { parsePoint, Picture, type Point } from './picture'
import { DragRenderer, type RenderedQuestion } from './renderer'
import { drawZones, type SiteZones } from './zones'

interface Choice {
  /** Holds the points of the choice's markers, such as "120,45;300,212". */
  input: HTMLInputElement
  /** How many markers it offers. */
  count: number
  home: HTMLElement
  /** The marker that waits in the home; a placed one is a copy. */
  waiting: HTMLElement
}

/**
 * A choice has one of these for each point drawn, plus at most one for its home, however many
 * markers still wait there.
 */
interface Marker {
  choice: Choice
  /** The control: the marker itself, or the home in which it waits. */
  element: HTMLElement
  /** Of a placed marker: its place in the choice's value, and its point. */
  placed?: { index: number; point: Point }
}

const arrows: Record<string, Point | undefined> = {
  ArrowLeft: { x: -1, y: 0 },
  ArrowRight: { x: 1, y: 0 },
  ArrowUp: { x: 0, y: -1 },
  ArrowDown: { x: 0, y: 1 },
}

/** Natural pixels that an arrow key moves a marker; with Shift it is one. */
const keyStep = 10

/** Draws the markers from the stored points. Measuring a point from a drawn marker would be inexact. */
class MarkerRenderer extends DragRenderer {
  readonly #layer: HTMLElement
  readonly #choices: Choice[]
  #markers: Marker[] = []
  #selected: Marker | undefined

  constructor(
    qx: Services,
    { area, inputs }: RenderedQuestion,
    readonly: boolean,
    private readonly picture: Picture,
  ) {
    super(qx, area, readonly)
    this.#layer = addElement(picture.stage, 'div', 'qxa-drag-markers')
    // An input whose home is not found is left out, and its value stays untouched.
    this.#choices = inputs.flatMap((input) => readChoice(area, input) ?? [])
    if (readonly) return
    makeButton(picture.image)
    picture.image.alt ||= qx.$qxLang.instant('qx.question.dropimage')
    for (const { home } of this.#choices) makeButton(home)
  }

  #markerOf(target: Element): Marker | undefined {
    return this.#markers.find(({ element }) => element.contains(target))
  }

  /**
   * The order matters: while a marker is selected, a tap at a point of the picture places it
   * there, even if the tap hits another marker. Without client coordinates there is no point, so a
   * tap on the image uses its centre.
   */
  protected tap(target: Element, client?: Point) {
    const { picture } = this
    const marker = this.#markerOf(target)
    const point = client && picture.pointAt(client)
    if (this.#selected && point) this.#moveSelected(point)
    else if (marker) this.#toggle(marker, !client)
    else if (target.closest('.dragitems')) this.#moveSelected(undefined)
    else if (target === picture.image && !client) {
      // Rounded to whole pixels, so a width of 401 gives x 201. The new marker gets the focus, and
      // the arrow keys can move it on from there.
      const centre = { x: Math.round(picture.width / 2), y: Math.round(picture.height / 2) }
      this.#moveSelected(centre)?.focus()
    }
  }

  #toggle(marker: Marker, movesFocus: boolean) {
    this.#select(marker === this.#selected ? undefined : marker)
    // A marker from the tray needs the image next, to be placed. A placed one keeps the focus, so
    // that the arrow keys still reach it.
    if (movesFocus && this.#selected && !marker.placed) this.picture.image.focus()
  }

  protected sendHome(control: Element) {
    const marker = this.#markerOf(control)
    this.#selected = marker
    this.#moveSelected(undefined)
    // The control may have been a placed marker, which the redraw has removed, so the focus goes
    // to the home.
    marker?.choice.home.focus()
  }

  protected override onOtherKey(control: Element, { key, shiftKey }: KeyboardEvent): boolean {
    const marker = this.#markerOf(control)
    const arrow = arrows[key]
    if (!arrow || !marker?.placed) return false
    const step = shiftKey ? 1 : keyStep
    const { x, y } = marker.placed.point
    const { width, height } = this.picture
    // At x 395 in a picture 400 wide, ArrowRight gives 405, which is clamped to 400.
    const point = { x: clamp(x + arrow.x * step, width), y: clamp(y + arrow.y * step, height) }
    this.#selected = marker
    this.#moveSelected(point)?.focus()
    return true
  }

  protected deselect() {
    this.#select(undefined)
  }

  /** Moves the selected marker to a point, or home without one. Returns the marker at that point. */
  #moveSelected(point: Point | undefined): HTMLElement | undefined {
    if (!this.#selected) return undefined
    const { choice, placed } = this.#selected
    // A waiting marker has no index, so all points stay. Moving the first of "120,45;300,212" to
    // 130,45 gives "300,212;130,45": the moved point goes last, and the indexes shift.
    const points = pointsOf(choice).filter((_, index) => index !== placed?.index)
    if (point) points.push(`${point.x},${point.y}`)
    // Must precede draw(), which reads the points back from the input.
    this.write(choice.input, points.join(';'))
    this.draw()
    // The moved point was added last, so its marker is the choice's last placed one. The waiting
    // marker follows it in the list, but has no place.
    return point && this.#markers.findLast((m) => m.choice === choice && m.placed)?.element
  }

  protected draw() {
    this.#layer.replaceChildren()
    this.#markers = this.#choices.flatMap((choice) => this.#drawChoice(choice))
    // The old selection refers to a marker that is gone. This also sets the pressed and disabled
    // states on the new elements.
    this.deselect()
  }

  #drawChoice(choice: Choice): Marker[] {
    const { home, count } = choice
    // The index counts entries that cannot be parsed as well, since #moveSelected() filters the
    // same unparsed list by it.
    const markers = pointsOf(choice).flatMap((text, index): Marker[] => {
      const point = parsePoint(text)
      if (!point) return []
      return [{ choice, element: this.#drawMarker(choice, point, index), placed: { index, point } }]
    })
    // With an infinite count one marker always waits. Points beyond the count are still drawn, but
    // then none waits.
    const isWaiting = markers.length < count
    home.classList.toggle('qxa-drag-used', !isWaiting)
    return isWaiting ? [...markers, { choice, element: home }] : markers
  }

  #drawMarker({ waiting }: Choice, point: Point, index: number): HTMLElement {
    const { picture } = this
    const marker = this.#layer.appendChild(waiting.cloneNode(true) as HTMLElement)
    marker.classList.remove('unplaced')
    marker.classList.add(`item${index}`)
    // Near the far edges the label turns inwards, where it is not cut off.
    marker.classList.toggle('qxa-drag-flip-x', point.x > 0.75 * picture.width)
    // In a picture 400 high the limit is 340, so a marker at y 350 flips and one at 300 does not.
    marker.classList.toggle('qxa-drag-flip-y', point.y > 0.85 * picture.height)
    picture.position(marker, point)
    const name = nameOf(waiting)
    marker.ariaLabel = this.qx.$qxLang.instant('qx.question.markerat', { name, ...point })
    if (this.readonly) marker.role = 'img'
    else makeButton(marker)
    return marker
  }

  #select(selected: Marker | undefined) {
    this.#selected = selected
    if (this.readonly) return
    for (const { home, waiting } of this.#choices) {
      waiting.classList.toggle('beingdragged', home === selected?.element)
      home.ariaPressed = String(home === selected?.element)
      // A home with no marker left stays enabled while a placed one is selected, as a tap on the
      // tray takes that one back.
      home.ariaDisabled = String(!this.#markerOf(home) && !selected?.placed)
    }
    // Waiting markers are skipped, as their element is the home, which the loop above has handled.
    for (const marker of this.#markers.filter(({ placed }) => placed)) {
      marker.element.classList.toggle('beingdragged', marker === selected)
      marker.element.ariaPressed = String(marker === selected)
    }
    this.picture.stage.classList.toggle('qxa-drag-open', !!selected)
  }

  /** The labels shrink with the background. */
  protected fit() {
    this.area.style.setProperty('--proportion', String(this.picture.proportion))
  }
}

function readChoice(area: HTMLElement, input: HTMLInputElement): Choice | undefined {
  const home = area.querySelector<HTMLElement>(`.draghome.choice${classNumber(input, 'choice')}`)
  if (!home) return undefined
  const waiting = makeDrag(home, 'dragitem')
  waiting.classList.add('unplaced')
  addElement(waiting, 'span', 'target')
  const isInfinite = input.classList.contains('infinite')
  // Without a number in the class names the count is 0: nothing waits in the home, but stored
  // points are still drawn.
  const count = isInfinite ? Infinity : (classNumber(input, 'noofdrags') ?? 0)
  return { input, count, home, waiting }
}

function pointsOf({ input }: Choice): string[] {
  // Splitting an empty value gives one empty entry, which would otherwise count as a point.
  return input.value.split(';').filter(Boolean)
}

function clamp(value: number, max: number): number {
  return Math.min(Math.max(value, 0), max)
}

/** Markers that go onto any point of a background image. */
export class DdmarkerRender {
  constructor(private readonly qx: Services) {}

  init_question(question: RenderedQuestion, readonly: boolean, zones: SiteZones): DragRenderer {
    // The zones and the markers share this picture, so both are placed by the same scale.
    const picture = new Picture(question.area)
    drawZones(question.area, picture, zones)
    return new MarkerRenderer(this.qx, question, readonly, picture).start()
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaQtypeDdmarkerRender: DdmarkerRender
  }
}
