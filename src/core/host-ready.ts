import { pageOrigin } from '../../desktop/server/addresses.ts'

/**
 * Waits for the main process to introduce itself: in the desktop program, the page loads while that is still
 * attaching to the window. Other windows get no introduction, so no second copy of the application boots.
 */
export async function waitForHost(): Promise<void> {
  if (location.origin !== pageOrigin || Object.hasOwn(window, 'qxHost')) return
  await new Promise((resolve) => addEventListener('qxhost', resolve, { once: true }))
}
