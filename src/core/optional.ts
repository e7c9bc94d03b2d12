import type { Services } from '@/kernel/services'

/** A service that not every build has. */
export function findService<T>(qx: Services, name: string): T | undefined {
  return qx.$qxInjector.has(name) ? (qx.$qxInjector.get(name) as T) : undefined
}

/** Whether leaving a site loads the whole page anew, to be rid of the add-ons that it brought. */
export function logoutReloads(qx: Services): boolean {
  const addons = findService<{ hasRemoteAddonsLoaded(): number }>(qx, '$qxAddonManager')
  return !!addons?.hasRemoteAddonsLoaded()
}
