import type { FunctionalComponent, InjectionKey } from 'vue'

/** What the frame around the screens puts into their headers where no way back stands. */
export const frameButtonKey: InjectionKey<FunctionalComponent> = Symbol('frame button')
