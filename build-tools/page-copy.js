/*
 * The service worker for plain browsers: precaches the whole build, so that the application works
 * offline. The build prepends `files`.
 */
/* global files */

/** Milliseconds before falling back to the cache; on a bad connection a request can hang. */
const networkTimeout = 3000

const precached = files.map((file) => new URL(file, self.registration.scope).href)
/** Content-hashed files, which never change. */
const immutable = precached.filter((url) =>
  url.startsWith(new URL('assets/', self.registration.scope)),
)

/**
 * Whether the page came from the cache. Its other files then do too, to keep versions consistent.
 */
let isPageFromCache = false

self.addEventListener('install', (event) =>
  event.waitUntil(precache().then(() => self.skipWaiting())),
)
self.addEventListener('activate', (event) => event.waitUntil(self.clients.claim()))
self.addEventListener('fetch', (event) => {
  const { method, url } = event.request
  const address = url.replace(/[?#].*/, '')
  if (method === 'GET' && precached.includes(address)) {
    event.respondWith(answer(event.request, immutable.includes(address)))
  }
})

async function precache() {
  const cache = await caches.open('page')
  const known = (await cache.keys()).map(({ url }) => url)
  await cache.addAll(precached.filter((url) => !immutable.includes(url) || !known.includes(url)))
  await Promise.all(known.filter((url) => !precached.includes(url)).map((url) => cache.delete(url)))
}

/** Cache first for immutable files; otherwise network first. */
async function answer(request, isImmutable) {
  const cached = await caches.match(request, { ignoreSearch: true })
  const isPage = request.destination === 'document'
  if (!cached || isImmutable || (isPageFromCache && !isPage)) return cached ?? fetch(request)
  const fresh = fetch(request).then((answer) => (answer.status < 500 ? answer : cached))
  const late = new Promise((resolve) => setTimeout(resolve, networkTimeout, cached))
  const chosen = await Promise.race([fresh.catch(() => cached), late])
  if (isPage) isPageFromCache = chosen === cached
  return chosen
}
