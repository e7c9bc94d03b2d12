/**
 * Runs in downloaded pages before their own scripts. It intercepts links and window.open, and posts
 * whatever leaves the page to the application, which decides how to open it.
 */
{
  // An assembled blob: page is told its path in the package; a served page has a real URL.
  const place = document.currentScript?.dataset.place
  const home = place === undefined ? location.origin : 'https://package.invalid'
  const isOwn = (url) => url.origin === home

  const resolve = (address) => {
    try {
      return new URL(address, place === undefined ? document.baseURI : `${home}/${place}`)
    } catch {
      return undefined
    }
  }
  // The page may be nested at any depth, so post to every ancestor.
  const post = (message, ancestor = parent) => {
    ancestor.postMessage({ qxFrame: message }, '*')
    if (ancestor !== top) post(message, ancestor.parent)
  }

  const open = (url, target) => {
    const [file, rest] = [url.pathname.slice(1), url.search + url.hash]
    if (isOwn(url)) post({ file, rest, target })
    else post({ link: url.href })
  }

  // Chromium does not run javascript: links in a page with an opaque origin.
  const run = (url, event) => {
    if (place === undefined) return
    event.preventDefault()
    const script = document.createElement('script')
    script.text = url.href
      .slice(url.protocol.length)
      .replace(/(%[\da-f]{2})+/gi, decodeURIComponent)
    document.head.appendChild(script).remove()
  }

  // Storage is denied to served pages, and many packages stop at the exception. This one lasts as
  // long as the page.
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
  for (const name of place === undefined ? ['localStorage', 'sessionStorage'] : []) {
    try {
      window[name].key(0)
    } catch {
      Object.defineProperty(window, name, { value: memoryStorage() })
    }
  }

  window.open = (address) => {
    const url = address && resolve(address)
    if (url) open(url, '_blank')
    return {}
  }

  addEventListener('click', (event) => {
    const link = event.composedPath().find((target) => target.matches?.('a[href], area[href]'))
    const address = link?.getAttribute('href')
    const url = address && !event.defaultPrevented && resolve(address)
    if (!url) return
    if (url.protocol === 'javascript:') return run(url, event)
    const wanted = link.target || document.querySelector('base[target]')?.target || ''
    const target = wanted === window.name || /^_self$/i.test(wanted) ? '' : wanted
    // The browser can follow these itself, except to a PDF, which it does not show in a sandbox.
    const isNative = place === undefined ? isOwn(url) : address.startsWith('#')
    if (isNative && !target && !/\.pdf$/i.test(url.pathname)) return
    event.preventDefault()
    open(url, target)
  })
}
