import { onTestFinished } from 'vitest'
import { mount } from '@/application'
import type { Services } from '@/kernel/services'

let close = () => {}

/**
 * Opens the whole application, as a user does, at the first screen unless an address is given. It takes
 * the place of one that is open, and closes with the test.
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
