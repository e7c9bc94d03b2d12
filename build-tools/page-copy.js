/*
 * Runs beside the page in a plain browser and keeps a copy of it, so that the application opens, and
 * shows every screen, where its server cannot be reached. `files` stands before this text in a build.
 */
/* global files */

/** Milliseconds for which a start waits for the server: a bad connection may neither answer nor fail. */
const patience = 3000

const wanted = files.map((file) => new URL(file, self.registration.scope).href)
/** The names of these files change with their content. */
const lasting = wanted.filter((url) => url.startsWith(new URL('assets/', self.registration.scope)))

/** Whether the page was opened from the copy. Its other files then come from there, too. */
let isCopyOpen = false

self.addEventListener('install', (event) => event.waitUntil(copy().then(() => self.skipWaiting())))
self.addEventListener('activate', (event) => event.waitUntil(self.clients.claim()))
self.addEventListener('fetch', (event) => {
  const { method, url } = event.request
  const address = url.replace(/[?#].*/, '')
  if (method === 'GET' && wanted.includes(address)) {
    event.respondWith(answer(event.request, lasting.includes(address)))
  }
})

async function copy() {
  const cache = await caches.open('page')
  const known = (await cache.keys()).map(({ url }) => url)
  await cache.addAll(wanted.filter((url) => !lasting.includes(url) || !known.includes(url)))
  await Promise.all(known.filter((url) => !wanted.includes(url)).map((url) => cache.delete(url)))
}

/** The server has the newest page. */
async function answer(request, isLasting) {
  const kept = await caches.match(request, { ignoreSearch: true })
  const isPage = request.mode === 'navigate'
  if (!kept || isLasting || (isCopyOpen && !isPage)) return kept ?? fetch(request)
  const fresh = fetch(request).then((answer) => (answer.status < 500 ? answer : kept))
  const late = new Promise((resolve) => setTimeout(resolve, patience, kept))
  const chosen = await Promise.race([fresh.catch(() => kept), late])
  if (isPage) isCopyOpen = chosen === kept
  return chosen
}
