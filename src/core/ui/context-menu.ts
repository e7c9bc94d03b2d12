import { shallowReactive, type ComputedRef, type InjectionKey } from 'vue'

/** An entry of a context menu: an action of the screen, or a link. */
export interface MenuEntry {
  content?: string
  /** Called on a tap, in place of opening the address. The menu may wait for its promise. */
  action?: () => unknown
  href?: string
  /** At the end of the entry. An action without one, or with "spinner", cannot be chosen. */
  iconAction?: string
  /** At the start of the entry. */
  iconDescription?: string
  ariaAction?: string
  ariaDescription?: string
  captureLink?: boolean
  autoLogin?: 'yes' | 'no' | 'check'
  closeOnClick?: boolean
  closeWhenDone?: boolean
  /** Higher ones stand further up. */
  priority?: number
}

/** The list that the entries of a menu join. */
export const entriesKey: InjectionKey<ComputedRef<MenuEntry[]>> = Symbol('context menu')

/** The menus in the headers, by the id of their screen's visit, for the right panes to join. */
export const headerMenus = shallowReactive(new Map<string, MenuEntry[]>())
