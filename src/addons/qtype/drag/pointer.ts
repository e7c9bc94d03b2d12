import type { Point } from './picture'

/** Pixels that a pointer may slip during a tap. */
const dragThreshold = 6

export interface PointerHandlers {
  /** A click that did not end a drag. */
  tap(target: Element, point: Point): void
  pickUp(drag: HTMLElement): void
  /** Called while the drag still stands where it was let go. `target` lies under the pointer. */
  release(drag: HTMLElement, target: Element | undefined): void
  cancel(): void
}

interface Press {
  drag: HTMLElement
  pointerId: number
  /** Relative to the area, so that the page may scroll during the drag. */
  start: Point
  isDragging: boolean
}

/** Tells taps from drags in an area, and lets the element that matches `selector` follow a drag. */
export function followPointer(
  area: HTMLElement,
  selector: string,
  handlers: PointerHandlers,
  signal: AbortSignal,
) {
  let press: Press | undefined
  let hasDragged = false

  function inArea({ clientX, clientY }: PointerEvent): Point {
    const { left, top } = area.getBoundingClientRect()
    return { x: clientX - left, y: clientY - top }
  }

  function begin(event: PointerEvent) {
    if (!event.isPrimary || event.button !== 0) return
    const drag = (event.target as Element).closest<HTMLElement>(selector)
    const { pointerId } = event
    hasDragged = false
    press = drag ? { drag, pointerId, start: inArea(event), isDragging: false } : undefined
  }

  function move(event: PointerEvent) {
    if (press?.pointerId !== event.pointerId) return
    const { x, y } = inArea(event)
    const [dx, dy] = [x - press.start.x, y - press.start.y]
    if (!press.isDragging && Math.hypot(dx, dy) < dragThreshold) return
    if (!press.isDragging) handlers.pickUp(press.drag)
    press.isDragging = hasDragged = true
    press.drag.classList.add('qxa-drag-moving')
    press.drag.style.transform = `translate(${dx}px, ${dy}px)`
  }

  function end(event: PointerEvent) {
    if (press?.pointerId !== event.pointerId) return
    const { drag, isDragging } = press
    press = undefined
    if (!isDragging) return
    const under = document.elementsFromPoint(event.clientX, event.clientY)
    const target = under.find((element) => area.contains(element) && !drag.contains(element))
    if (event.type === 'pointerup') handlers.release(drag, target)
    else handlers.cancel()
    drag.classList.remove('qxa-drag-moving')
    drag.style.transform = ''
  }

  function click({ target, clientX, clientY }: MouseEvent) {
    if (!hasDragged) handlers.tap(target as Element, { x: clientX, y: clientY })
    hasDragged = false
  }

  area.addEventListener('pointerdown', begin, { signal })
  area.addEventListener('click', click, { signal })
  document.addEventListener('pointermove', move, { signal })
  document.addEventListener('pointerup', end, { signal })
  document.addEventListener('pointercancel', end, { signal })
}
