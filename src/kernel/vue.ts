import { inject, type InjectionKey } from 'vue'
import type { Services } from './services'

const servicesKey: InjectionKey<Services> = Symbol('services')

/** A Vue app, or a component that overrides the services for its descendants. */
interface Provider {
  provide(key: InjectionKey<Services>, services: Services): unknown
}

export function provideServices(provider: Provider, services: Services) {
  provider.provide(servicesKey, services)
}

/** The application's services, for components. */
export function useServices(): Services {
  const services = inject(servicesKey)
  if (!services) throw new Error('No services were provided to this component.')
  return services
}
