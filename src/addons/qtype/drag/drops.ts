import type { Services } from '@/kernel/services'
import { qxLabelled } from '@/core/ui/filters'
import { classNumber, findAll, makeButton, makeDrag, nameOf } from './markup'
import type { Point } from './picture'
import { DragRenderer } from './renderer'

/** A zone on an image, or a gap in a text. */
export interface Drop {
  element: HTMLElement
  group: number | undefined
  label: string
  input: HTMLInputElement | undefined
}

interface Item {
  /** The home: the item's place in the tray. */
  element: HTMLElement
  /** The item's content, which stays in the home. A drop shows a copy. */
  drag: HTMLElement
  group: number | undefined
  choice: number | undefined
  /** How many drops the item can fill. */
  count: number
}

/** Where a drag can stand: in a drop, or at home in the tray. */
type Slot = Drop | Item

/** How the two types with drops differ. */
export interface DropRules {
  type: string
  /** Finds the element that holds the homes. */
  tray: string
  selectedClass: string
  emptyValue: string
  /** How many drags an infinite item has if its group has no drop. */
  minInfiniteCount: number
  keepsSelectionOnWrongGroup: boolean
  /** Whether to empty an input if no drag is free for its saved value. */
  emptiesUnusableValues: boolean
}

/**
 * Items that go into the drops of their group. A placed drag is a child of its drop, so no layout
 * can part the two. Homes and drops are the controls, and keep the focus while drags come and go.
 */
export class DropsRenderer extends DragRenderer {
  readonly #items: Item[]
  readonly #placed = new Map<Drop, Item>()
  #selected: Slot | undefined

  constructor(
    qx: Services,
    area: HTMLElement,
    readonly: boolean,
    private readonly drops: Drop[],
    private readonly rules: DropRules,
  ) {
    super(qx, area, readonly)
    this.#items = findAll(area, '.draghome').map((home) => this.#readItem(home))
    for (const drop of drops) this.#restore(drop)
    for (const { element } of drops) element.role = 'img'
    if (!readonly) for (const { element } of this.#slots) makeButton(element)
  }

  get #slots(): Slot[] {
    return [...this.drops, ...this.#items]
  }

  #readItem(element: HTMLElement): Item {
    const [group, choice] = ['group', 'choice'].map((prefix) => {
      const number = classNumber(element, prefix)
      if (number !== undefined) return number
      console.warn(`Qtype ${this.rules.type}: Prefix "${prefix}" not found in class names.`)
    })
    const dropCount = this.drops.filter((drop) => drop.group === group).length
    const isInfinite = element.classList.contains('infinite')
    const count = isInfinite ? Math.max(dropCount, this.rules.minInfiniteCount) : 1
    return { element, drag: makeDrag(element, 'drag'), group, choice, count }
  }

  #restore(drop: Drop) {
    const { group, input } = drop
    if (!input || Number(input.value) === 0) return
    const item = this.#items.find((item) => {
      return item.group === group && item.choice === Number(input.value) && this.#isAtHome(item)
    })
    if (item) this.#placed.set(drop, item)
    else if (this.rules.emptiesUnusableValues) input.value = this.rules.emptyValue
  }

  #isAtHome(item: Item): boolean {
    return [...this.#placed.values()].filter((placed) => placed === item).length < item.count
  }

  /** The item whose drag stands in a slot. */
  #itemIn(slot: Slot): Item | undefined {
    if (isDrop(slot)) return this.#placed.get(slot)
    return this.#isAtHome(slot) ? slot : undefined
  }

  #slotOf(target: Element): Slot | undefined {
    return this.#slots.find(({ element }) => element.contains(target))
  }

  protected tap(target: Element, point?: Point) {
    const slot = this.#slotOf(target)
    const selected = this.#selected
    if (slot && slot === selected) this.deselect()
    else if (isDrop(slot) && this.#accepts(slot)) this.#moveSelected(slot)
    else if (slot && this.#itemIn(slot)) this.#select(slot, !point)
    else if (target.closest(this.rules.tray)) this.#moveSelected(undefined)
    else if (slot && !this.rules.keepsSelectionOnWrongGroup) this.deselect()
  }

  protected sendHome(control: Element) {
    this.#selected = this.#slotOf(control)
    this.#moveSelected(undefined)
  }

  protected deselect() {
    this.#select(undefined)
  }

  #accepts(drop: Drop): boolean {
    const selected = this.#selected
    return !!selected && !!drop.input && drop !== selected && drop.group === selected.group
  }

  #select(slot: Slot | undefined, movesFocus = false) {
    this.#selected = slot
    this.#drawSelection()
    if (!movesFocus) return
    const open = this.drops.filter((drop) => this.#accepts(drop))
    const next = open.find((drop) => !this.#placed.has(drop)) ?? open.at(0)
    next?.element.focus()
  }

  /** Moves the selected drag home, or into a drop, whose own drag then goes home. */
  #moveSelected(target: Drop | undefined) {
    const source = this.#selected
    const item = source && this.#itemIn(source)
    if (item && isDrop(source)) this.#fill(source, undefined)
    if (item && target) this.#fill(target, item)
    this.#selected = undefined
    this.draw()
  }

  #fill(drop: Drop, item: Item | undefined) {
    if (item) this.#placed.set(drop, item)
    else this.#placed.delete(drop)
    if (drop.input) this.write(drop.input, String(item?.choice ?? this.rules.emptyValue))
  }

  protected draw() {
    for (const drop of this.drops) this.#drawDrop(drop)
    for (const item of this.#items) {
      item.element.classList.toggle('qxa-drag-used', !this.#isAtHome(item))
    }
    this.#drawSelection()
  }

  #drawDrop(drop: Drop) {
    const { element, label } = drop
    const item = this.#placed.get(drop)
    element.ariaLabel = item ? qxLabelled(this.qx, label, nameOf(item.drag)) : label
    element.replaceChildren()
    if (!item) return
    const drag = element.appendChild(item.drag.cloneNode(true) as HTMLElement)
    drag.classList.add('placed')
  }

  #drawSelection() {
    if (this.readonly) return
    for (const slot of this.#slots) {
      const { element } = slot
      const isSelected = slot === this.#selected
      element.querySelector('.drag')?.classList.toggle(this.rules.selectedClass, isSelected)
      element.ariaPressed = this.#itemIn(slot) ? String(isSelected) : null
      if (isDrop(slot)) element.classList.toggle('qxa-drag-open', this.#accepts(slot))
      // An empty home has one use: to take a placed drag back.
      else element.ariaDisabled = String(!this.#isAtHome(slot) && !isDrop(this.#selected))
    }
  }

  /** Gives a group's homes and drops one size, so that a drop's size does not tell its answer. */
  protected fit() {
    for (const { element } of this.#items) setSize(element, 0, 0)
    const sizes = this.#items.map(({ group, element }) => {
      // offsetWidth is rounded, perhaps downwards.
      return { group, width: element.offsetWidth + 1, height: element.offsetHeight }
    })
    for (const { element, group } of this.#slots) {
      const own = sizes.filter((size) => size.group === group)
      const width = Math.max(0, ...own.map(({ width }) => width))
      setSize(element, width, Math.max(0, ...own.map(({ height }) => height)))
    }
  }
}

function isDrop(slot: Slot | undefined): slot is Drop {
  return !!slot && 'input' in slot
}

function setSize({ style }: HTMLElement, width: number, height: number) {
  style.setProperty('--width', `${width}px`)
  style.setProperty('--height', `${height}px`)
}
