import type { Services } from '@/kernel/services'
import { within } from '@/core/util/promises'
import type { Greeting } from './messages'
import { openPackageSite } from './package-site'

/** Milliseconds. */
const installTimeout = 30000

/**
 * In a plain browser a package's origin loads offline only once its service worker is installed.
 * This opens the wrapper there, hidden and without a package, so that even the first play can be offline.
 */
export async function installWorker(qx: Services, folder: string): Promise<void> {
  const { wrapperUrl, sandbox, needsWorker } = await openPackageSite(qx, folder)
  if (!needsWorker) return
  const { port1, port2 } = new MessageChannel()
  const frame = document.createElement('iframe')
  const greeting: Greeting = { needsWorker }
  const greet = () =>
    frame.contentWindow?.postMessage(greeting, new URL(wrapperUrl).origin, [port2])
  frame.addEventListener('load', greet, { once: true })
  document.body.append(Object.assign(frame, { sandbox, hidden: true, src: wrapperUrl }))
  await within(installTimeout, new Promise((resolve) => (port1.onmessage = resolve)))
  port1.close()
  frame.remove()
}
