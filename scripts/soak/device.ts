import type { Page } from 'playwright-core'
import type { Commands, DeviceControls } from '../../src/testing/soak/protocol.ts'

type Remote<Api> = <Name extends keyof Api>(
  name: Name,
  ...args: Api[Name] extends (...args: infer Args) => unknown ? Args : never
) => Promise<Api[Name] extends (...args: never) => infer Result ? Awaited<Result> : never>

export interface RemoteDevice {
  device: Remote<DeviceControls>
  app: Remote<Commands>
}

/** Loads a new device into a page, and returns the ways to call it and its application. */
export async function openDevice(page: Page, origin: string): Promise<RemoteDevice> {
  await page.goto(`${origin}/blank.html`)
  const devtools = await page.context().newCDPSession(page)
  await devtools.send('Storage.clearDataForOrigin', { origin, storageTypes: 'all' })
  await devtools.detach()
  await page.evaluate(`import('/device.js').then(() => {})`)
  const call = (name: string, ...args: unknown[]) =>
    page.evaluate(
      ({ name, args }) => Reflect.get(globalThis, 'device')[name](...JSON.parse(args)),
      // One string crosses far faster than the site's state would as an object.
      { name, args: JSON.stringify(args) },
    )
  return { device: call, app: (name, ...args) => call('command', name, args) }
}
