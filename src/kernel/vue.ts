import { inject, type App, type InjectionKey } from 'vue'
import type { Services } from './services'

const servicesKey: InjectionKey<Services> = Symbol('services')

export function provideServices(app: App, services: Services) {
  app.provide(servicesKey, services)
}

/** The application's services, for components. */
export function useServices(): Services {
  const services = inject(servicesKey)
  if (!services) throw new Error('The component stands outside the application.')
  return services
}
