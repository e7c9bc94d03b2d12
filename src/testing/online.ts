/*
 * All that the tests reach is on this machine. Without a network the browser would call it offline, and
 * the application would not even try.
 */

Object.defineProperty(Navigator.prototype, 'onLine', { configurable: true, get: () => true })
