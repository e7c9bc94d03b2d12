/** The selector of a screen's scroll container. */
const scrollArea = 'ion-content'

/** An element that scrolls, or the content area of a screen. */
export type ScrollView = HTMLElement & {
  scrollToPoint?(left: number, top: number, duration: number): unknown
}

/** The first element that a selector finds below the container; the container without a selector. */
function find(container: Element, selector: string | undefined): HTMLElement | null {
  return selector ? container.querySelector<HTMLElement>(selector) : (container as HTMLElement)
}

function areaSelector(className: string | undefined): string {
  return className ? `.${className}` : scrollArea
}

/**
 * An element's [left, top] offset in its scroll container, or false when it is not found. The
 * container is the closest element with the given class, by default `ion-content`.
 */
export function getElementXY(
  container: Element,
  selector?: string,
  positionParentClass?: string,
): [number, number] | false {
  const element = find(container, selector)
  if (!element) return false
  const area = element.parentElement?.closest(areaSelector(positionParentClass)) ?? null
  let left = 0
  let top = 0
  let at: Element | null = element
  while (at instanceof HTMLElement && !at.contains(area)) {
    left += at.offsetLeft - at.scrollLeft + at.clientLeft
    top += at.offsetTop - at.scrollTop + at.clientTop
    at = at.offsetParent
  }
  return [left, top]
}

/** Scrolls to an element without animation. Returns false when it is not found. */
export function scrollToElement(
  container: Element,
  selector?: string,
  scrollView?: ScrollView,
  positionParentClass?: string,
): boolean {
  const position = getElementXY(container, selector, positionParentClass)
  if (!position) return false
  const view =
    scrollView ?? find(container, selector)?.closest<ScrollView>(areaSelector(positionParentClass))
  if (view?.scrollToPoint) void view.scrollToPoint(...position, 0)
  else view?.scrollTo(...position)
  return true
}

/** Scrolls to the first invalid field, once its message has been rendered. */
export async function scrollToInputError(
  container: Element,
  scrollView?: ScrollView,
  positionParentClass?: string,
): Promise<boolean> {
  await new Promise((resolve) => setTimeout(resolve, 100))
  return scrollToElement(container, '.qx-input-has-errors', scrollView, positionParentClass)
}

/** Whether the middle of an element lies above its scroll area or below the window. */
export function isElementOutsideOfScreen(element: Element, scrollSelector = scrollArea): boolean {
  const { top, bottom } = element.getBoundingClientRect()
  const middle = Math.round((top + bottom) / 2)
  const areaTop = element.closest(scrollSelector)?.getBoundingClientRect().top ?? 0
  return middle > innerHeight || middle < areaTop
}

/**
 * An element's height plus the chosen padding, margin and border, or minus them with
 * `innerMeasure`. A hidden element is displayed temporarily to measure it.
 */
export function getElementHeight(element: HTMLElement, ...edges: EdgeChoice): number {
  return measure(element, 'Height', ['Top', 'Bottom'], edges)
}

/** Like `getElementHeight`, for the width. */
export function getElementWidth(element: HTMLElement, ...edges: EdgeChoice): number {
  return measure(element, 'Width', ['Left', 'Right'], edges)
}

type EdgeChoice = [
  usePadding?: boolean,
  useMargin?: boolean,
  useBorder?: boolean,
  innerMeasure?: boolean,
]

function measure(
  element: HTMLElement,
  dimension: 'Height' | 'Width',
  sides: string[],
  [usePadding, useMargin, useBorder, innerMeasure]: EdgeChoice,
): number {
  const read = () =>
    element[`offset${dimension}`] ||
    parseInt(String(Reflect.get(element, dimension.toLowerCase())), 10) ||
    element[`client${dimension}`] ||
    0
  let size = read()
  if (size <= 0 && !element.style.display) {
    element.style.display = 'inline-block'
    size = read()
    element.style.display = ''
  }
  const style = getComputedStyle(element)
  const edges = sides.flatMap((side) => [
    ...(usePadding ? [`padding${side}`] : []),
    ...(useMargin ? [`margin${side}`] : []),
    ...(useBorder ? [`border${side}Width`] : []),
  ])
  const total = edges
    .map((edge) => parseInt(String(Reflect.get(style, edge)), 10) || 0)
    .reduce((sum, edge) => sum + edge, 0)
  return innerMeasure ? Math.max(0, size - total) : size + total
}

export function closest(element: Element, selector: string): Element | undefined {
  return element.closest(selector) ?? undefined
}

export function getContentsOfElement(
  element: Element | null | undefined,
  selector: string,
): string | undefined {
  return element?.querySelector(selector)?.innerHTML
}

export function removeElement(element: Element | null | undefined, selector: string) {
  element?.querySelector(selector)?.remove()
}

/** Renames classes on an element's descendants, replacing the first match in each attribute. */
export function replaceClassesInElement(element: Element, names: Record<string, string>) {
  for (const [name, newName] of Object.entries(names)) {
    for (const found of [...element.getElementsByClassName(name)]) {
      found.setAttribute('class', found.classList.value.replace(name, newName))
    }
  }
}
