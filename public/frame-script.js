/**
 * Runs in the downloaded pages that a frame shows, before their own scripts. They reach nothing outside
 * their package; what leads there is told to the application, which decides how to open it.
 */
{
  // A page that the application has put together is told its place; any other has an address.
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
  // A page does not know how deep in other pages it lies.
  const tell = (message, above = parent) => {
    above.postMessage({ qxFrame: message }, '*')
    if (above !== top) tell(message, above.parent)
  }

  const open = (url, target) => {
    const [file, rest] = [url.pathname.slice(1), url.search + url.hash]
    if (isOwn(url)) tell({ file, rest, target })
    else tell({ link: url.href })
  }

  // The browser runs the scripts of links only in pages that have an origin.
  const run = (url, event) => {
    if (place === undefined) return
    event.preventDefault()
    const script = document.createElement('script')
    script.text = url.href
      .slice(url.protocol.length)
      .replace(/(%[\da-f]{2})+/gi, decodeURIComponent)
    document.head.appendChild(script).remove()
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
    // The browser follows these by itself, but shows no such documents to pages without rights.
    const isEasy = place === undefined ? isOwn(url) : address.startsWith('#')
    if (isEasy && !target && !/\.pdf$/i.test(url.pathname)) return
    event.preventDefault()
    open(url, target)
  })
}
