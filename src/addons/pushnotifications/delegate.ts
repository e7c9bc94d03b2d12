import type { Services } from '@/kernel/services'
import type { PushData, PushRegistry } from '@/core/background/notifications/pushes'

/** Registers who handles clicked and received pushes, and whose unread counts add up to a site's total. */
export class PushNotificationsDelegate implements PushRegistry {
  readonly #clickHandlers = new Map<string, (data: PushData) => boolean>()
  readonly #receiveHandlers = new Map<string, (data: PushData) => void>()
  readonly #counters = new Set<string>()

  constructor(private readonly qx: Services) {}

  /** A handler registered again under its name keeps its place in the order. */
  registerHandler(name: string, handler: (data: PushData) => boolean) {
    this.#log.debug(`Registered handler '${name}' as CLICK push notification handler.`)
    this.#clickHandlers.set(name, handler)
  }

  registerReceiveHandler(name: string, handler: (data: PushData) => void) {
    this.#log.debug(`Registered handler '${name}' as RECEIVE push notification handler.`)
    this.#receiveHandlers.set(name, handler)
  }

  unregisterReceiveHandler(name: string, handler?: (data: PushData) => void) {
    // A screen is unmounted after its replacement has registered under the same name: that handler stays.
    if (handler && this.#receiveHandlers.get(name) !== handler) return
    this.#log.debug(`Unregister handler '${name}' from RECEIVE push notification handlers.`)
    this.#receiveHandlers.delete(name)
  }

  registerCounterHandler(name: string) {
    this.#log.debug(`Registered handler '${name}' as badge counter handler.`)
    this.#counters.add(name)
  }

  isCounterHandlerRegistered(name: string): boolean {
    return this.#counters.has(name)
  }

  getCounterHandlers(): Record<string, string> {
    return Object.fromEntries(this.#counters.entries())
  }

  /** Offers a click to the handlers in order, until one takes it. */
  clicked(data: PushData) {
    for (const handler of this.#clickHandlers.values()) {
      // A handler from a remote add-on is not type-checked.
      if (typeof handler === 'function' && handler(data)) return
    }
  }

  received(data: PushData) {
    for (const handler of [...this.#receiveHandlers.values()]) handler(data)
  }

  get #log() {
    return this.qx.$qxLog.getInstance('$qxPushNotificationsDelegate')
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxPushNotificationsDelegate: PushNotificationsDelegate
  }
}
