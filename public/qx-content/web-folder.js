/**
 * Runs in the pages of a package that has an origin of its own, before `frame-script.js` and their own
 * scripts. It makes up for what a sandboxed frame of another site lacks, so that a package works as in
 * a web folder. The sandbox stays: it keeps the package from navigating the application's window.
 */
{
  const key = Symbol.for('qx.package')
  const container = parent
  const isTop = container === window
  /** What the page around this one has noted here, or the opener's; the application's are out of reach. */
  const around = (() => {
    try {
      return (isTop ? opener : container)?.[key]
    } catch {
      return undefined
    }
  })()
  // A wrapper page lends nothing.
  const isInner = !isTop && !!around?.lend

  const isReachable = (frame) => {
    try {
      return !!frame.document
    } catch {
      return false
    }
  }

  const lent = new WeakMap()
  /**
   * A sandboxed frame may navigate only itself and the frames inside it, and the browser goes by whose
   * function does it. So a page lends its frames a stand-in for its window, which runs functions of the
   * page: through it they navigate the page and one another.
   */
  const lend = (real, isLocation = false) => {
    if (!lent.has(real)) lent.set(real, makeStandIn(real, isLocation))
    return lent.get(real)
  }
  const makeStandIn = (real, isLocation) =>
    // A location's functions are read-only, and a proxy of it would have to return them as they are.
    new Proxy(isLocation ? {} : real, {
      set(_, name, value) {
        real[name] = value
        return true
      },
      get(_, name) {
        const value = real[name]
        if (Object(value) !== value) return value
        // Called from here: the browser asks whose code navigates.
        if (isLocation) return typeof value === 'function' ? (url) => value.call(real, url) : value
        if (name === 'location') return lend(value, true)
        // Older scripts navigate a frame by its document's location.
        const isLent = name === 'document' || value === real
        if (isLent || Array.prototype.includes.call(real, value)) return lend(value)
        // The browser's own functions refuse a stand-in as "this".
        return typeof value !== 'function' || value.prototype ? value : value.bind(real)
      },
    })

  const root = isInner ? around.root : lend(window)

  /** The frame that a link's target names, anywhere in the package. */
  const findFrame = (name, within = root) => {
    if (/^_(parent|top)$/i.test(name)) return isInner && /parent/i.test(name) ? parent : root
    if (!isReachable(within)) return undefined
    const inner = Array.from({ length: within.length }, (_, index) => within[index])
    const isNamed = (frame) => (isReachable(frame) ? frame.name : within[name] === frame && name)
    return (
      inner.find((frame) => isNamed(frame) === name) ??
      inner.map((frame) => findFrame(name, frame)).find(Boolean)
    )
  }

  window[key] = { ...around, lend, root, findFrame }

  const redefine = (owner, name, change) => {
    const native = Object.getOwnPropertyDescriptor(owner, name)
    Object.defineProperty(owner, name, { ...native, ...change(native) })
  }

  if (isInner) {
    const standIn = around.lend(container)
    Object.defineProperty(window, 'parent', { value: standIn, writable: true, configurable: true })
    // Pages compare the two.
    redefine(MessageEvent.prototype, 'source', ({ get }) => ({
      get() {
        const source = get.call(this)
        return source === container ? standIn : source
      },
    }))
  }

  // Browsers drop the cookies of an embedded page, unless they say that they are meant for one.
  redefine(Document.prototype, 'cookie', ({ set }) => ({
    set(cookie) {
      set.call(this, `${cookie}; SameSite=None; Secure; Partitioned`)
    },
  }))

  // Chromium retires the unload event, in which many SCOs save, and refuses listeners for it. So they
  // listen for a type of ours instead, which follows pagehide.
  const ownType = 'qx-unload'
  for (const name of ['addEventListener', 'removeEventListener']) {
    redefine(EventTarget.prototype, name, ({ value }) => ({
      value(type, ...rest) {
        value.call(this, type === 'unload' ? ownType : type, ...rest)
      },
    }))
  }
  redefine(EventTarget.prototype, 'dispatchEvent', ({ value }) => ({
    value(event) {
      if (event.type !== 'unload') return value.call(this, event)
      // Libraries find their handlers by the event's type.
      const unload = Object.defineProperty(new Event(ownType), 'type', { value: 'unload' })
      return value.call(this, unload)
    },
  }))
  Object.defineProperty(window, 'onunload', { value: null, writable: true, configurable: true })
  for (const { prototype } of [HTMLBodyElement, HTMLFrameSetElement]) {
    redefine(prototype, 'onunload', () => ({
      get: () => window.onunload,
      set: (handler) => (window.onunload = handler),
    }))
  }
  const callHandler = (event) => {
    const inline = document.body?.getAttribute('onunload')
    const handler = window.onunload ?? (inline && new Function('event', inline))
    if (typeof handler === 'function') handler.call(window, event)
  }
  const leave = (event) => {
    if (!event.isTrusted) return
    event.stopImmediatePropagation()
    dispatchEvent(new PageTransitionEvent('pagehide', event))
    dispatchEvent(new Event('unload'))
    // Where the browser still has the event, it would run this once more.
    document.body?.removeAttribute('onunload')
  }
  const listen = () => {
    addEventListener('unload', callHandler)
    addEventListener('pagehide', leave, true)
  }
  listen()
  // document.open(), also by a late document.write(), removes all listeners, but no observers.
  new MutationObserver(listen).observe(document, { childList: true })

  // Chromium does not ask a service worker for synchronous requests.
  const { open } = XMLHttpRequest.prototype
  XMLHttpRequest.prototype.open = function (method, address, ...rest) {
    const isSynchronous = rest.length > 0 && !rest[0]
    const file = isSynchronous && around?.findFile?.(new URL(address, document.baseURI).href)
    // A blob: URL answers to nothing but GET.
    open.call(this, file ? 'GET' : method, file || address, ...rest)
  }
}
