import { onTestFinished, vi } from 'vitest'

export interface ShownNotification {
  title: string
  body?: string
  silent?: boolean | null
  isClosed: boolean
  onclick(): void
}

/** Stubs `Notification` until the test ends. The returned list grows with each one that is shown. */
export function stubSystemNotifications(): ShownNotification[] {
  const shown: ShownNotification[] = []
  class Stub implements ShownNotification {
    isClosed = false
    onclick = () => {}

    constructor(
      readonly title: string,
      options: NotificationOptions,
    ) {
      shown.push(Object.assign(this, options))
    }

    close() {
      this.isClosed = true
    }
  }
  vi.stubGlobal('Notification', Stub)
  onTestFinished(() => void vi.unstubAllGlobals())
  return shown
}
