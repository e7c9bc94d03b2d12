/*
 * Runs beside the page in a plain browser and keeps a copy of it, so that the application opens, and
 * shows every screen, where its server cannot be reached. `files` stands before this text in a build.
 */
/* global files */

const wanted = files.map((file) => new URL(file, self.registration.scope).href)

self.addEventListener('install', (event) => event.waitUntil(copy().then(() => self.skipWaiting())))
self.addEventListener('activate', (event) => event.waitUntil(self.clients.claim()))
self.addEventListener('fetch', (event) => {
  const { method, url } = event.request
  const isPage = method === 'GET' && wanted.includes(url.replace(/[?#].*/, ''))
  if (isPage) event.respondWith(answer(event.request))
})

async function copy() {
  const cache = await caches.open('page')
  const known = (await cache.keys()).map(({ url }) => url)
  await cache.addAll(wanted)
  await Promise.all(known.filter((url) => !wanted.includes(url)).map((url) => cache.delete(url)))
}

/** The server has the newest page. */
async function answer(request) {
  return fetch(request).catch(async () => {
    const kept = await caches.match(request, { ignoreSearch: true })
    return kept ?? Response.error()
  })
}
