// The script of `qx-content/scorm.html`. It runs on the package's origin and is bundled by itself.
import { apiFunctions, ScormRuntime, type RuntimeSetup } from '../runtime/runtime'
import type { FromWrapper, Greeting, ToWrapper } from './messages'

type Post = (message: FromWrapper, ports?: MessagePort[]) => void

addEventListener('message', function greet({ source, data, ports }: MessageEvent<Greeting>) {
  if (source !== parent || !ports[0]) return
  removeEventListener('message', greet)
  void start(data, ports[0])
})

async function start({ setup, needsWorker }: Greeting, port: MessagePort) {
  const post: Post = (message, ports = []) => port.postMessage(message, ports)
  if (setup) offerRuntime(setup, port, post)
  try {
    if (needsWorker) await startWorker((path, ports) => post({ type: 'file', path }, ports))
    post({ type: 'ready' })
  } catch {
    post({ type: 'refused' })
  }
}

function offerRuntime(setup: RuntimeSetup, port: MessagePort, post: Post) {
  let hasFailed = false
  let page = 0
  let frame: HTMLIFrameElement | undefined
  const runtime = new ScormRuntime({ ...setup, autocommit: false }, { save: () => !hasFailed })

  const api = apiFunctions.map((name) => {
    const call = (first: unknown, second: unknown) => {
      // Removing a frame fires its unload handlers once more.
      if (!frame) return name === 'LMSGetLastError' ? '0' : ''
      const args: [string, string] = [String(first), String(second)]
      if (!name.startsWith('LMSGet')) post({ type: 'call', page, name, args })
      return runtime[name](...args)
    }
    return [name, call]
  })
  Object.assign(window, { API: Object.fromEntries(api) })

  function open({ scoId, address, title, ...message }: ToWrapper & { type: 'open' }) {
    page = message.page
    runtime.loadSco(scoId)
    const allow = 'autoplay *; encrypted-media *; fullscreen *; picture-in-picture *'
    frame = Object.assign(document.createElement('iframe'), { src: address, title, allow })
    document.body.append(frame)
  }

  function leave() {
    const old = frame
    if (old?.contentWindow) dispatchUnload(old.contentWindow)
    frame = undefined
    old?.remove()
    runtime.endPage()
    post({ type: 'left', page })
  }

  port.onmessage = ({ data }: MessageEvent<ToWrapper>) => {
    if (data.type === 'open') open(data)
    else if (data.type === 'leave') leave()
    else hasFailed = data.hasFailed
  }
  // The last moment at which a closing application still hears us.
  addEventListener('beforeunload', leave)
}

/** Fails in a cross-site frame when third-party cookies are blocked, and without a secure context. */
async function startWorker(requestFile: (path: string, ports: MessagePort[]) => void) {
  const { serviceWorker } = navigator
  serviceWorker.onmessage = ({ data, ports }) => requestFile(data, [...ports])
  if (!serviceWorker.controller) await serviceWorker.register('worker.js')
  await serviceWorker.ready
}

/** Many SCOs save only while unloading, and the browser's own events come too late or not at all. */
function dispatchUnload(root: Window) {
  const windows = innermostFirst(root)
  for (const type of ['beforeunload', 'pagehide', 'unload']) {
    for (const each of windows) each.dispatchEvent(new Event(type))
  }
}

/** Leaves out the windows of other origins, whose prototype reads as null. */
function innermostFirst(root: Window): Window[] {
  const inner = Array.from({ length: root.length }, (_, index) => innermostFirst(root[index]))
  return [...inner.flat(), ...(Object.getPrototypeOf(root) ? [root] : [])]
}
