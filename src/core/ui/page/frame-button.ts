import type { FunctionalComponent, InjectionKey } from 'vue'

/** The button that the site frame puts into a header without a back button: the menu toggle. */
export const frameButtonKey: InjectionKey<FunctionalComponent> = Symbol('frame button')
