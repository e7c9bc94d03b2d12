/*
 * The service worker of a package's origin in a plain browser. It serves `files/` like a web folder.
 * The files are in the application's storage, so it asks the wrapper page, which asks the application.
 */
const inScope = (name) => new URL(name, self.registration.scope).href
const wrapper = ['scorm.html', 'scorm.js'].map(inScope)
const folder = inScope('files/')

self.addEventListener('install', (event) => event.waitUntil(install()))
self.addEventListener('activate', (event) => event.waitUntil(self.clients.claim()))
self.addEventListener('fetch', (event) => {
  const address = event.request.url.replace(/[?#].*/, '')
  if (wrapper.includes(address)) {
    event.respondWith(fetch(event.request).catch(() => caches.match(address)))
  } else if (address.startsWith(folder)) {
    event.respondWith(serve(address.slice(folder.length), event.request.headers.get('range')))
  }
})

async function install() {
  await (await caches.open('wrapper')).addAll(wrapper)
  await self.skipWaiting()
}

async function serve(path, range) {
  const file = await requestFile(path)
  if (!file) return new Response('Not found', { status: 404 })
  const { size, type } = file
  const headers = { 'Content-Type': type, 'Accept-Ranges': 'bytes', 'Cache-Control': 'no-store' }
  const [, from, to] = range?.match(/^bytes=(\d*)-(\d*)$/) ?? []
  if (!from && !to) return new Response(file, { headers })
  const start = from ? Number(from) : Math.max(size - Number(to), 0)
  const end = from && to ? Math.min(Number(to), size - 1) : size - 1
  if (start > end) {
    return new Response(null, { status: 416, headers: { 'Content-Range': `bytes */${size}` } })
  }
  headers['Content-Range'] = `bytes ${start}-${end}/${size}`
  return new Response(file.slice(start, end + 1), { status: 206, headers })
}

/** Every open wrapper of this origin shows the same folder, so the first answer will do. */
async function requestFile(path) {
  const clients = await self.clients.matchAll({ includeUncontrolled: true })
  const wrappers = clients.filter(({ url }) => url === wrapper[0])
  if (!wrappers.length) return undefined
  return new Promise((resolve) => {
    for (const client of wrappers) {
      const { port1, port2 } = new MessageChannel()
      port1.onmessage = ({ data }) => resolve(data)
      client.postMessage(path, [port2])
    }
  })
}
