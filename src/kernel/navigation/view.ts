import { getCurrentInstance, inject, onUnmounted, type InjectionKey } from 'vue'
import { useServices } from '../vue'
import type { Navigation } from './navigation'
import type { Params, Target } from './states'
import type { TransitionListener, Visit } from './visit'

export const visitKey: InjectionKey<Visit> = Symbol('visit')

/** A screen's parameters and lifecycle hooks. */
export interface View<P> {
  visit: Visit
  params: P
  /** The screens below this one, nearest first. */
  behind(): Target[]
  /** To check after a wait: false once the user has left, or another screen covers this one. */
  isOnTop(): boolean
  /** Opens a screen after a wait, such as a download, unless this one is no longer on top. */
  open: Navigation['go']
  /** Each time the screen is shown, the first time included. */
  onEntered(listener: TransitionListener): void
  /** Just before another screen replaces or covers this one. */
  onLeaving(listener: TransitionListener): void
  onLeft(listener: TransitionListener): void
  /** Called when the component that has called `useView` is unmounted. */
  onDestroyed(listener: () => void): void
}

/** The view of the enclosing screen; `P` is the type of its parameters. */
export function useView<P = Params>(): View<P> {
  const visit = inject(visitKey)
  if (!visit) throw new Error('useView must be called in the setup of a screen.')
  const navigation = useServices().$qxNavigation
  // Captured so that hooks can still be registered after setup, such as once data has loaded.
  const component = getCurrentInstance()
  const isOnTop = () => navigation.visits.at(-1) === visit
  const whileMounted = (off: () => void) => void onUnmounted(off, component)
  return {
    visit,
    params: visit.params as P,
    behind: () => navigation.behind(visit).map((below) => below.target),
    isOnTop,
    open: async (...target) => isOnTop() && navigation.go(...target),
    onEntered: (listener) => whileMounted(visit.on('entered', listener)),
    onLeaving: (listener) => whileMounted(visit.on('leaving', listener)),
    onLeft: (listener) => whileMounted(visit.on('left', listener)),
    onDestroyed: whileMounted,
  }
}
