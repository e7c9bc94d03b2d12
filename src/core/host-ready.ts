import { pageOrigin } from '../../desktop/server/addresses.ts'

/**
 * In the desktop program the page loads while the main process is still attaching to the window. This
 * waits for its introduction. Other windows never get one, so no second copy of the application boots.
 */
export async function waitForHost(): Promise<void> {
  if (location.origin !== pageOrigin || Object.hasOwn(window, 'qxHost')) return
  await new Promise((resolve) => addEventListener('qxhost', resolve, { once: true }))
}
