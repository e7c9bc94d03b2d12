import { unwrapLinks } from '@/core/components/question/markup'

/** The number in a class such as "choice3". */
export function classNumber(element: Element, prefix: string): number | undefined {
  const pattern = new RegExp(`^${prefix}\\d+$`)
  const name = [...element.classList].find((name) => pattern.test(name))
  return name ? Number(name.slice(prefix.length)) : undefined
}

export function findAll<E extends Element = HTMLElement>(root: Element, selector: string): E[] {
  return [...root.querySelectorAll<E>(selector)]
}

/** Appends a new element, made in the parent's document so that an inert tree stays inert. */
export function addElement(parent: Element, tag: string, className: string): HTMLElement {
  const element = parent.ownerDocument.createElement(tag)
  element.className = className
  return parent.appendChild(element)
}

/** Moves a home's content into a child that carries the home's classes, and returns that child. */
export function makeDrag(home: HTMLElement, className: string): HTMLElement {
  unwrapLinks(home)
  const content = [...home.childNodes]
  const drag = addElement(home, 'span', home.className)
  drag.classList.replace('draghome', className)
  drag.append(...content)
  return drag
}

/** What a screen reader calls an item: its text, or else the description of its image. */
export function nameOf(item: Element): string {
  return item.textContent.trim() || (item.querySelector('img')?.alt ?? '')
}

export function makeButton(element: HTMLElement) {
  element.role = 'button'
  element.tabIndex = 0
}
