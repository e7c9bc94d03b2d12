/* The tests only use localhost, but `navigator.onLine` is false on a machine without a network. */

Object.defineProperty(Navigator.prototype, 'onLine', { configurable: true, get: () => true })
