// What the wrapper pages in `qx-content/` share. They run on a package's origin, each with a bundle of its own.
import { safeDecodeURIComponent } from '@/core/util/decoding'
import type { Greeting, ShownPage, WrapperMessage } from './wrapper-messages'

const application = parent

let climbs = 0

/**
 * What a package sees as the wrapper's parent: the wrapper's own window, but without document and location, and
 * with itself as its parent. Some pages climb through the parents to find an API, and some to the outermost
 * one whose document they may read: both end here. They may also search its frames, and save in its handlers.
 */
const outermost: Window = new Proxy(window, {
  get(_, name) {
    // Some pages climb until they reach the real `top`. Every millionth step leads there, so that they end, too.
    if (name === 'parent') return ++climbs % 1e6 ? outermost : application
    if (name === 'top') return outermost
    if (name === 'location') return undefined
    if (name === 'document') throw new DOMException('This is out of reach.', 'SecurityError')
    const value = Reflect.get(window, name)
    // The browser's own functions refuse a proxy as "this".
    return typeof value !== 'function' || value.prototype ? value : value.bind(window)
  },
  // A new location would navigate the wrapper away.
  set: (_, name, value) => name === 'location' || Reflect.set(window, name, value),
})
Object.assign(window, { parent: outermost })

/**
 * Waits for the application's greeting, and installs the service worker if the package needs one. Then `begin`
 * gets the greeting and the port. `tools` are for `frame-script.js`.
 */
export function startWrapper<G extends Greeting>(
  begin: (greeting: G, port: MessagePort) => void,
  tools?: object,
) {
  addEventListener('message', async function greet(message: MessageEvent<G>) {
    const [greeting, port] = [message.data, message.ports[0]]
    if (message.source !== application || !port) return
    removeEventListener('message', greet)
    const noted = { findFile: (url: string) => findFile(url, greeting.files), ...tools }
    Object.assign(window, { [Symbol.for('qx.package')]: noted })
    const post = (answer: WrapperMessage, ports: MessagePort[] = []) =>
      port.postMessage(answer, ports)
    try {
      if (greeting.needsWorker)
        await startWorker((path, ports) => post({ type: 'file', path }, ports))
    } catch {
      return post({ type: 'refused' })
    }
    begin(greeting, port)
    post({ type: 'ready' })
  })
}

/** Shows a page of the package, which fills the wrapper. */
export function showPage({ address, title }: ShownPage): HTMLIFrameElement {
  // The same as `frameFeatures`. The "*" keeps them when a script leads the frame to another site.
  const allow =
    'autoplay *; clipboard-write *; encrypted-media *; fullscreen *; picture-in-picture *'
  // Some pages set the height of their frame, whose end could then not be reached.
  const style = 'position: fixed; inset: 0; width: 100%; height: 100%; max-height: 100%; border: 0'
  const shown = { src: address, title, allow, style }
  return document.body.appendChild(Object.assign(document.createElement('iframe'), shown))
}

/** Starts the package's service worker. Fails without a secure context, or without third-party cookies. */
async function startWorker(requestFile: (path: string, ports: MessagePort[]) => void) {
  const { serviceWorker } = navigator
  serviceWorker.onmessage = ({ data, ports }) => requestFile(data, [...ports])
  if (!serviceWorker.controller) await serviceWorker.register('worker.js')
  await serviceWorker.ready
}

/** For `web-folder.js`, which reads files synchronously. */
function findFile(url: string, files?: Map<string, Blob>): string | undefined {
  const folder = new URL('files/', document.baseURI).href
  const path = url.startsWith(folder) && url.slice(folder.length).replace(/[?#][^]*$/, '')
  const file = path && files?.get(safeDecodeURIComponent(path))
  return file ? URL.createObjectURL(file) : undefined
}
