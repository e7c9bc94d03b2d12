import { expect, onTestFinished } from 'vitest'
import { mount } from '@/application'
import type { Services } from '@/kernel/services'
import { signIn } from './signed-in'

let close = () => {}

/**
 * Mounts the whole application, at the given URL hash or the first screen. Replaces one that is
 * mounted already, and unmounts when the test ends.
 */
export async function openApplication(qx: Services, address = '#') {
  close()
  history.replaceState(null, '', address)
  const host = document.body.appendChild(document.createElement('div'))
  const app = await mount(qx, host)
  close = () => {
    close = () => {}
    app.unmount()
    host.remove()
  }
  onTestFinished(() => close())
}

/** Mounts the application and waits for its first screen. If that opened later, it would replace the test's. */
export async function openFirstScreen(qx: Services) {
  await openApplication(qx)
  await expect.poll(() => qx.$qxNavigation.current?.name).not.toBe('qx_login.init')
}

/** Mounts the application and signs in, once start-up can no longer replace the test's screens. */
export async function openSignedIn(qx: Services, username?: string) {
  await openApplication(qx)
  await expect.poll(() => qx.$qxNavigation.current?.name).toBe('qx_login.site')
  return signIn(qx, username)
}
