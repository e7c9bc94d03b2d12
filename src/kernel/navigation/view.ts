import { getCurrentInstance, inject, onUnmounted, type InjectionKey } from 'vue'
import { useServices } from '../vue'
import type { Params, Target } from './states'
import type { PassageListener, Visit } from './visit'

export const visitKey: InjectionKey<Visit> = Symbol('visit')

/** What a screen can ask of its own showing. */
export interface View<P> {
  visit: Visit
  params: P
  /** The screens below this one, nearest first. */
  behind(): Target[]
  /** Each time the screen is shown, the first time included. */
  onEntered(listener: PassageListener): void
  /** While the screen is still shown, just before another one takes its place. */
  onLeaving(listener: PassageListener): void
  onLeft(listener: PassageListener): void
  /** When the screen, or the part of it that asks, is gone for good. */
  onDestroyed(listener: () => void): void
}

/** The showing of the screen that asks; `P` describes the parameters that it expects. */
export function useView<P = Params>(): View<P> {
  const visit = inject(visitKey)
  if (!visit) throw new Error('useView belongs into the setup of a screen.')
  const navigation = useServices().$qxNavigation
  // Named here, the component can also be asked after its setup, such as when its data has come.
  const component = getCurrentInstance()
  const whileMounted = (off: () => void) => void onUnmounted(off, component)
  return {
    visit,
    params: visit.params as P,
    behind: () => navigation.behind(visit).map((below) => below.target),
    onEntered: (listener) => whileMounted(visit.on('entered', listener)),
    onLeaving: (listener) => whileMounted(visit.on('leaving', listener)),
    onLeft: (listener) => whileMounted(visit.on('left', listener)),
    onDestroyed: whileMounted,
  }
}
