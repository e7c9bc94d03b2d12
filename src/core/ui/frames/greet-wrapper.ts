import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { ignoreMissing } from '@/core/files/errors'
import { addHiddenFrame } from '@/core/util/hidden-frame'
import { within } from '@/core/util/promises'
import { ownOriginSandbox } from './frame-source'
import { listDataFiles, openPackageSite, readPackageFile, type PackageSite } from './package-site'
import type { WrapperMessage } from './wrapper-messages'

/** Milliseconds that a wrapper page may take to load, and then to start. */
const startTimeout = 30000

/**
 * Greets a wrapper page that has just loaded, and answers its requests for files from then on. Resolves to
 * "refused" if the browser refuses the package's service worker, and to nothing if the start takes too long.
 * Without a `greeting` the wrapper only installs that worker.
 */
export async function greetWrapper(
  qx: Services,
  { folder, wrappersUrl, needsWorker }: PackageSite,
  frame: HTMLIFrameElement,
  greeting?: object,
  { port1, port2 } = new MessageChannel(),
): Promise<'ready' | 'refused' | undefined> {
  // The user may have deleted the download meanwhile.
  const list = () => listDataFiles(qx, folder).catch(ignoreMissing)
  const files = needsWorker && greeting ? await list() : undefined
  const sendFile = async (path: string, port?: MessagePort) =>
    port?.postMessage(
      await readPackageFile(qx, folder, path).catch(ignore('read a file of a package')),
    )
  return new Promise((resolve) => {
    port1.addEventListener('message', ({ data, ports }: MessageEvent<WrapperMessage | null>) => {
      if (data?.type === 'file') void sendFile(String(data.path), ports[0])
      else if (data?.type === 'ready' || data?.type === 'refused') resolve(data.type)
    })
    port1.start()
    // Only from here on: listing the files of a large package may take long.
    setTimeout(resolve, startTimeout)
    const { origin } = new URL(wrappersUrl)
    frame.contentWindow?.postMessage({ ...greeting, needsWorker, files }, origin, [port2])
  })
}

/** Greets a wrapper page once the frame has loaded it. Resolves to nothing if that takes too long. */
export async function greetOnLoad(...greeted: Parameters<typeof greetWrapper>) {
  const [, , frame] = greeted
  const loaded = new Promise((resolve) => frame.addEventListener('load', resolve, { once: true }))
  return (await within(startTimeout, loaded)) ? greetWrapper(...greeted) : undefined
}

/**
 * In a plain browser a package's origin loads offline only once its service worker is installed.
 * This opens a wrapper there, hidden and without a page, so that even the first opening can be offline.
 */
export async function installWorker(qx: Services, folder: string): Promise<void> {
  const site = await openPackageSite(qx, folder)
  if (!site.needsWorker) return
  const src = `${site.wrappersUrl}folder.html`
  const frame = Object.assign(addHiddenFrame(), { sandbox: ownOriginSandbox, src })
  await greetOnLoad(qx, site, frame)
  frame.remove()
}
