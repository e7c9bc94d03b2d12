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
  const tell = (message) => parent.postMessage({ qxFrame: message }, '*')

  const open = (url, isElsewhere) => {
    const [file, rest] = [url.pathname.slice(1), url.search + url.hash]
    if (isOwn(url)) tell({ file, rest, isElsewhere })
    else tell({ link: url.href })
  }

  window.open = (address) => {
    const url = address && resolve(address)
    if (url) open(url, true)
    return {}
  }

  addEventListener('click', (event) => {
    const link = event.composedPath().find((target) => target.matches?.('a[href], area[href]'))
    const address = link?.getAttribute('href')
    const url = address && !event.defaultPrevented && resolve(address)
    if (!url || url.protocol === 'javascript:') return
    const isElsewhere = /^_(blank|parent|top)$/i.test(link.target)
    // The browser follows these by itself, but shows no such documents to pages without rights.
    const isEasy = place === undefined ? isOwn(url) : address.startsWith('#')
    if (isEasy && !isElsewhere && !/\.pdf$/i.test(url.pathname)) return
    event.preventDefault()
    open(url, isElsewhere)
  })

  // Frames within the page can reach the application only through it.
  addEventListener('message', ({ data, source }) => {
    if (data?.qxFrame && source !== parent) tell(data.qxFrame)
  })
}
