/** Floats a box that takes the place of an element to the side that the element asks for. */
export function floatLike(element: HTMLElement, box: HTMLElement) {
  const side = element.style.float || element.getAttribute('align') || ''
  if (/^(left|right)$/i.test(side)) box.style.float = side
}
