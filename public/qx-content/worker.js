/*
 * The service worker of a package's origin in a plain browser. It serves `files/` like a web folder.
 * The files are in the application's storage, so it asks the wrapper page, which asks the application.
 */
const inScope = (name) => new URL(name, self.registration.scope).href
const wrapperPages = ['folder.html', 'scorm.html'].map(inScope)
/** The scripts that every page of the package gets. */
const pageScripts = ['web-folder.js', '../frame-script.js'].map(inScope)
const pdfPage = inScope('pdf.html')
const scripts = ['folder.js', 'scorm.js'].map(inScope)
const ownFiles = [...wrapperPages, pdfPage, ...scripts, ...pageScripts]
const folder = inScope('files/')

self.addEventListener('install', (event) => event.waitUntil(install()))
self.addEventListener('activate', (event) => event.waitUntil(self.clients.claim()))
self.addEventListener('fetch', (event) => {
  const address = event.request.url.replace(/[?#].*/, '')
  if (ownFiles.includes(address)) {
    // Goes by the copy, since a request can hang. So after an update, the previous wrapper gets the new messages once.
    event.respondWith(caches.match(address).then((copy) => copy ?? fetch(event.request)))
    if (wrapperPages.includes(address)) event.waitUntil(store().catch(() => {}))
  } else if (address.startsWith(folder)) {
    event.respondWith(serve(address.slice(folder.length), event.request))
  }
})

async function install() {
  await store().catch(() => {})
  await self.skipWaiting()
}

async function store() {
  await (await caches.open('wrapper')).addAll(ownFiles)
}

async function serve(path, { headers: asked, destination }) {
  const found = await requestFile(path)
  const isFramedPdf = found?.type === 'application/pdf' && destination.endsWith('frame')
  const link = isFramedPdf && (await caches.match(pdfPage))
  const stored = link ? await link.blob() : found
  const isLoaded = /^(document|i?frame)$/.test(destination)
  const isPage = isLoaded && /^text\/html|(xhtml|svg)\+xml/.test(stored?.type)
  const file = isPage ? await withScripts(stored) : stored
  if (!file) return new Response('Not found', { status: 404 })
  const { size, type } = file
  const headers = { 'Content-Type': type, 'Accept-Ranges': 'bytes', 'Cache-Control': 'no-store' }
  const [, from, to] = asked.get('range')?.match(/^bytes=(\d*)-(\d*)$/) ?? []
  if (!from && !to) return new Response(file, { headers })
  const start = from ? Number(from) : Math.max(size - Number(to), 0)
  const end = from && to ? Math.min(Number(to), size - 1) : size - 1
  if (start > end) {
    return new Response(null, { status: 416, headers: { 'Content-Range': `bytes */${size}` } })
  }
  headers['Content-Range'] = `bytes ${start}-${end}/${size}`
  return new Response(file.slice(start, end + 1), { status: 206, headers })
}

/** A page's doctype has to come first. Before it may stand a UTF-8 byte order mark. */
const startOfHtml = /^(\u00ef\u00bb\u00bf)?(\s|<\?[^]*?>|<!--[^]*?-->)*(<!doctype[^>]*>)?/i
/** In XML the scripts have to be inside the root element. */
const startOfXml = /^[^]*?<(html|svg)\b("[^"]*"|'[^']*'|[^"'>])*>/

/** Puts our scripts before those of the page. */
async function withScripts(page) {
  const start = new TextDecoder('latin1').decode(await page.slice(0, 4096).arrayBuffer())
  const found = start.match(page.type.includes('xml') ? startOfXml : startOfHtml)
  if (!found) return page
  const { length } = found[0]
  const place = new URL(folder).pathname
  // Drawings take a script's address from its href.
  const scripts = pageScripts.map(
    (url) => `<script src="${url}" href="${url}" data-folder="${place}"></script>`,
  )
  return new Blob([page.slice(0, length), ...scripts, page.slice(length)], { type: page.type })
}

/** Every open wrapper of this origin shows the same folder, so the first answer will do. */
async function requestFile(path) {
  const clients = await self.clients.matchAll({ includeUncontrolled: true })
  const open = clients.filter(({ url }) => wrapperPages.includes(url))
  if (!open.length) return undefined
  return new Promise((resolve) => {
    for (const client of open) {
      const { port1, port2 } = new MessageChannel()
      port1.onmessage = ({ data }) => resolve(data)
      client.postMessage(path, [port2])
    }
  })
}
