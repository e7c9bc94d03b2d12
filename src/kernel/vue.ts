import { inject, type InjectionKey } from 'vue'
import type { Services } from './services'

const servicesKey: InjectionKey<Services> = Symbol('services')

/** An application, or a component that gives services of its own to those inside it. */
interface Provider {
  provide(key: InjectionKey<Services>, services: Services): unknown
}

export function provideServices(provider: Provider, services: Services) {
  provider.provide(servicesKey, services)
}

/** The application's services, for components. */
export function useServices(): Services {
  const services = inject(servicesKey)
  if (!services) throw new Error('The component stands outside the application.')
  return services
}
