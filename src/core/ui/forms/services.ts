/*
 * Runs `useServices` in the context of the app that owns the directive's component, since
 * directive hooks run outside `setup`.
 */
import type { DirectiveBinding } from 'vue'
import type { Services } from '@/kernel/services'
import { useServices } from '@/kernel/vue'

/** The application's services, for directives. */
export function servicesOf({ instance }: DirectiveBinding): Services {
  const app = instance?.$.appContext.app
  if (!app) throw new Error('The directive stands outside a component.')
  return app.runWithContext(useServices)
}
