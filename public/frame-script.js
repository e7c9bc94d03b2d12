/**
 * Runs in downloaded pages before their own scripts. It intercepts links and window.open, and posts
 * whatever leaves the package to the application, which decides how to open it.
 */
{
  // An assembled blob: page is told its path in the package; a served page has a real URL.
  const { place, folder = '/' } = document.currentScript?.dataset ?? {}
  const isServed = place === undefined
  const home = isServed ? new URL(document.baseURI).origin : 'https://package.invalid'
  const isOwn = (url) => url.origin === home && url.pathname.startsWith(folder)
  const xlink = 'http://www.w3.org/1999/xlink'
  // Chromium shows no PDF in a sandbox.
  const isPdf = (url) => /\.pdf$/i.test(url.pathname)

  const resolve = (address) => {
    try {
      return new URL(address, isServed ? document.baseURI : `${home}/${place}`)
    } catch {
      return undefined
    }
  }
  // The page may be nested at any depth, so post to every ancestor. A wrapper page hides the application,
  // which is `top`, behind a stand-in that is its own parent.
  const post = (message, ancestor = parent) => {
    ancestor.postMessage({ qxFrame: message }, '*')
    if (ancestor !== top) post(message, ancestor.parent === ancestor ? top : ancestor.parent)
  }

  // Only a SCORM package has windows of its own: a part that runs in one looks for its opener's API.
  const { findFrame, windows } = window[Symbol.for('qx.package')] ?? {}
  const nativeOpen = windows && window.open
  const openWindow = (url, target, features) => {
    const shown = nativeOpen(url, target, features)
    // In a sandbox only the opener may close it, and the browser goes by whose function does it.
    if (shown) windows.set(shown, () => shown.close())
    return shown
  }
  /** Left to the browser. In a window of the package there is no application around to open the rest. */
  const isShown = (url) => windows?.has(top) || (isOwn(url) && !isPdf(url))
  const canOpen = (target) => nativeOpen && !/^_(top|parent)$/i.test(target)

  const open = (url, wanted, features) => {
    const target = wanted === window.name || /^_self$/i.test(wanted) ? '' : wanted
    const frame = isServed && (target ? findFrame(target) : window)
    if (frame && isShown(url)) frame.location.href = url
    else if (canOpen(target) && isShown(url)) return openWindow(url, target, features)
    else if (!isOwn(url)) post({ link: url.href })
    else post({ file: url.pathname.slice(folder.length), rest: url.search + url.hash, target })
    return undefined
  }

  // Chromium does not run javascript: links in a page with an opaque origin.
  const run = (url, event) => {
    if (isServed) return
    event.preventDefault()
    const root = document.documentElement
    const script = document.createElementNS(root.namespaceURI, 'script')
    script.textContent = url.href
      .slice(url.protocol.length)
      .replace(/(%[\da-f]{2})+/gi, decodeURIComponent)
    root.appendChild(script).remove()
  }

  // An opaque origin has neither storage nor cookies, and many packages stop at the exception. These
  // last as long as the page.
  const memoryStorage = () => {
    const items = Object.create({
      getItem: (key) => (Object.hasOwn(items, key) ? String(items[key]) : null),
      setItem: (key, value) => void (items[key] = String(value)),
      removeItem: (key) => void delete items[key],
      clear: () => Object.keys(items).forEach(items.removeItem),
      key: (index) => Object.keys(items)[index] ?? null,
      get length() {
        return Object.keys(items).length
      },
    })
    return items
  }
  for (const name of ['localStorage', 'sessionStorage']) {
    try {
      window[name].key(0)
    } catch {
      Object.defineProperty(window, name, { value: memoryStorage() })
    }
  }
  const cookies = new Map()
  const memoryCookie = {
    get: () => Array.from(cookies, (pair) => pair.join('=')).join('; '),
    set(cookie) {
      const [, name, value] = cookie.match(/^\s*([^=;]*)=?([^;]*)/)
      const [, end] = cookie.match(/;\s*expires=([^;]*)/i) ?? []
      if (Date.parse(end) < Date.now()) cookies.delete(name)
      else cookies.set(name, value)
    },
  }
  try {
    void document.cookie
  } catch {
    Object.defineProperty(document, 'cookie', memoryCookie)
  }

  window.open = (address, target = '_blank', features) => {
    const url = address && resolve(address)
    const opened = url
      ? open(url, target, features)
      : nativeOpen && openWindow('', target, features)
    // Null for a window that the browser has blocked: packages then ask for a click.
    return opened === undefined ? {} : opened
  }

  // Browsers ask a service worker for the page in a frame, but not for that in an <object> or <embed>. A PDF
  // is replaced by a link, but only in a frame.
  const framed = folder === '/' ? /\.pdf$/i : /\.(pdf|svg|x?html?)$/i
  const showInFrame = (element) => {
    const address = element.getAttribute('data') ?? element.getAttribute('src')
    const url = address && resolve(address)
    if (!url || !isOwn(url) || !framed.test(url.pathname)) return
    // An <object> may hold something to show in place of a PDF. While the page loads, that may still be missing.
    const isFilled = element.querySelector(':not(embed, iframe, param)')
    if (isPdf(url) && (isFilled || document.readyState === 'loading')) return
    const frame = document.createElement('iframe')
    frame.frameBorder = '0'
    for (const { name, value } of element.attributes) frame.setAttribute(name, value)
    frame.src = url
    // By the `data` of an <object>, menus show something else in it.
    Object.defineProperty(frame, 'data', { set: (address) => (frame.src = address) })
    element.replaceWith(frame)
  }
  if (isServed) {
    const replaceAll = () =>
      document.querySelectorAll('object[data], embed[src]').forEach(showInFrame)
    document.addEventListener('DOMContentLoaded', replaceAll)
    new MutationObserver(replaceAll).observe(document, { childList: true, subtree: true })
  }

  const save = async (url, name) => {
    const response = await fetch(url)
    if (!response.ok) return open(url, '_blank')
    const href = URL.createObjectURL(await response.blob())
    const ownName = url.pathname.split('/').pop()
    const download = name || ownName.replace(/(%[\da-f]{2})+/gi, decodeURIComponent)
    Object.assign(document.createElement('a'), { href, download }).click()
  }

  const follow = (event) => {
    const isLast = event.currentTarget === event.composedPath().at(-1)
    if (!isLast && !event.cancelBubble) return
    // A link in a drawing may have an xlink:href, and its "target" property is an object.
    const link = event.composedPath().find((target) => target.matches?.(':is(a, area)[*|href]'))
    const address = link?.getAttribute('href') ?? link?.getAttributeNS(xlink, 'href')
    const url = address && !event.defaultPrevented && resolve(address)
    if (!url) return
    if (url.protocol === 'javascript:') return run(url, event)
    // What a script has made.
    if (/^(blob|data):$/.test(url.protocol)) return
    if (link.hasAttribute('download') && isServed && isOwn(url)) {
      // Only in a plain browser the file comes from a service worker, which Chromium bypasses here.
      if (folder === '/') return
      event.preventDefault()
      return save(url, link.getAttribute('download'))
    }
    const target =
      link.getAttribute('target') || document.querySelector('base[target]')?.target || '_self'
    const isNative = isServed ? isShown(url) : address.startsWith('#')
    if (isNative && (!isOwn(url) || target === window.name || /^_self$/i.test(target))) return
    event.preventDefault()
    open(url, target)
  }
  // A handler of the page may stop the event on its way, but not for later listeners of that element.
  const accompany = (event) => {
    for (const target of event.composedPath()) {
      target.addEventListener('click', follow, { once: true })
    }
  }
  // Scripts also click links that are not in the page, whose events do not reach the window.
  const { click } = HTMLElement.prototype
  HTMLAnchorElement.prototype.click = function () {
    if (!this.isConnected) this.addEventListener('click', follow, { once: true })
    click.call(this)
  }
  const listen = () => addEventListener('click', accompany, true)
  listen()
  // document.open(), also by a late document.write(), removes all listeners, but no observers.
  new MutationObserver(listen).observe(document, { childList: true })
}
