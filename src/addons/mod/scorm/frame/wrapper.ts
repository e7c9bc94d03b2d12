// The script of `qx-content/scorm.html`. It runs on the package's origin and is bundled by itself.
import { showPage, startWrapper } from '@/core/ui/frames/wrapper'
import { apiFunctions, ScormRuntime } from '../runtime/runtime'
import type { Call, FromWrapper, ScormGreeting, ToWrapper } from './messages'

/** The windows that the package has opened, each with the function that closes it. */
const windows = new Map<Window, () => void>()

startWrapper(offerRuntime, { windows })

function offerRuntime({ setup }: ScormGreeting, port: MessagePort) {
  const post = (message: FromWrapper) => port.postMessage(message)
  let hasFailed = false
  let page = 0
  let frame: HTMLIFrameElement | undefined
  let isClosing = false
  /** The last calls before the window closes go together: the application may hear only one more message. */
  const lastCalls: Call[] = []
  const runtime = new ScormRuntime({ ...setup, autocommit: false }, { save: () => !hasFailed })

  const api = apiFunctions.map((name) => {
    const call = (first: unknown, second: unknown) => {
      // The package may still call the API while its frame is being removed.
      if (!frame) return name === 'LMSGetLastError' ? '0' : ''
      const args: [string, string] = [String(first), String(second)]
      if (isClosing) lastCalls.push({ name, args })
      else if (!name.startsWith('LMSGet')) post({ type: 'call', page, name, args })
      return runtime[name](...args)
    }
    return [name, call]
  })
  Object.assign(window, { API: Object.fromEntries(api) })

  function open(sco: ToWrapper & { type: 'open' }) {
    page = sco.page
    runtime.loadSco(sco.scoId)
    frame = showPage(sco)
  }

  function leave() {
    const old = frame
    if (old?.contentWindow) dispatchUnload(old.contentWindow)
    frame = undefined
    old?.remove()
    runtime.endPage()
    post({ type: 'left', page, calls: lastCalls.splice(0) })
  }

  port.onmessage = ({ data }: MessageEvent<ToWrapper>) => {
    if (data.type === 'open') open(data)
    else if (data.type === 'leave') leave()
    else hasFailed = data.hasFailed
  }
  // The last event in which a closing application still receives messages. Ours are not trusted.
  addEventListener('beforeunload', ({ isTrusted }) => {
    if (!isTrusted) return
    isClosing = true
    leave()
  })
}

/** Tells all pages that they unload: many SCOs save only then, and the browser's own events may be late. */
function dispatchUnload(root: Window) {
  const opened = [...windows.keys()].filter(({ closed }) => !closed).flatMap(innermostFirst)
  // A set, since a page may also have "opened" itself or a frame.
  const all = new Set([...opened, ...innermostFirst(root)])
  // As during the browser's own unload events, dialogs are suppressed.
  const dialogs = { alert() {}, confirm: () => false, prompt: () => null, print() {} }
  const hidden = { hidden: { value: true }, visibilityState: { value: 'hidden' } }
  for (const each of all) {
    Object.assign(each, dialogs)
    Object.defineProperties(each.document, hidden)
  }
  for (const type of ['beforeunload', 'pagehide', 'visibilitychange', 'unload']) {
    // Some packages save in a handler of the outermost window that they can reach, which is this one.
    for (const each of [...all, window]) {
      const target = type === 'visibilitychange' ? each.document : each
      target.dispatchEvent(new Event(type, { bubbles: true }))
    }
  }
  // On the desktop, `web-folder.js` would call it for the next page, too.
  window.onunload = null
  // Removing the frame fires the browser's own events, and handlers would run twice.
  const stop = (event: Event) => event.stopImmediatePropagation()
  for (const each of all) {
    for (const type of ['pagehide', 'visibilitychange', 'unload']) {
      each.addEventListener(type, stop, true)
    }
  }
  // Closes the package's windows, since what is done there from now on would not be saved. `document.open`
  // removes all listeners, of which one for beforeunload could keep the window open.
  for (const { document } of opened) if (document.contentType === 'text/html') document.open()
  for (const close of windows.values()) close()
  windows.clear()
}

/** A window's frames, then the window. Leaves out other origins, whose prototype reads as null. */
function innermostFirst(root: Window): Window[] {
  const inner = Array.from({ length: root.length }, (_, index) => innermostFirst(root[index]))
  return [...inner.flat(), ...(Object.getPrototypeOf(root) ? [root] : [])]
}
