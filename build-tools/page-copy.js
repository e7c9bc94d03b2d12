/*
 * The service worker for plain browsers: precaches the whole build, so that the application works
 * offline. The build prepends `files`.
 */
/* global files */

/** Milliseconds before falling back to the cache; on a bad connection a request can hang. */
const networkTimeout = 3000

const { scope } = self.registration
const precached = files.map((file) => new URL(file, scope).href)
/** Content-hashed files, which never change. */
const isImmutable = (url) => url.startsWith(new URL('assets/', scope))

/**
 * Whether the page came from the cache. Its other files then do too, to keep versions consistent.
 */
let isPageFromCache = false

/*
 * No skipWaiting: a new worker activates when the last window of the older version has closed, which until
 * then needs its own files. The page itself comes from the network, so that nobody waits for a new version.
 */
self.addEventListener('install', (event) => event.waitUntil(precache()))
self.addEventListener('activate', (event) =>
  event.waitUntil(removeOutdated().then(() => self.clients.claim())),
)
self.addEventListener('fetch', (event) => {
  const { method, url } = event.request
  const address = url.replace(/[?#].*/, '')
  // `isImmutable` also covers the files of a newer version, which are cached while its worker waits.
  if (method === 'GET' && (precached.includes(address) || isImmutable(address))) {
    event.respondWith(answer(event.request, address))
  }
})

async function precache() {
  const cache = await caches.open('page')
  const known = (await cache.keys()).map(({ url }) => url)
  await cache.addAll(precached.filter((url) => !isImmutable(url) || !known.includes(url)))
}

async function removeOutdated() {
  // A newer version is adding its files, which this would delete.
  if (self.registration.installing) return
  const cache = await caches.open('page')
  const outdated = (await cache.keys()).filter(({ url }) => !precached.includes(url))
  await Promise.all(outdated.map((request) => cache.delete(request)))
}

/** Cache first for immutable files; otherwise network first. */
async function answer(request, address) {
  // By its address alone, since `ignoreSearch` looks at every file of the cache, for 100 ms at each start.
  const cached = await caches.match(address)
  const isPage = request.destination === 'document'
  if (!cached || isImmutable(address) || (isPageFromCache && !isPage))
    return cached ?? fetch(request)
  const fresh = fetch(request).then((answer) => (answer.status < 500 ? answer : cached))
  const late = new Promise((resolve) => setTimeout(resolve, networkTimeout, cached))
  const chosen = await Promise.race([fresh.catch(() => cached), late])
  if (isPage) isPageFromCache = chosen === cached
  return chosen
}
