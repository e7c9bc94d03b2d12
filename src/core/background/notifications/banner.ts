import { shallowRef } from 'vue'
import type { Services } from '@/kernel/services'

const visibleTime = 4000
const maxTexts = 3

interface BannerNotification {
  id: number
  title?: string
  text?: string
}

export interface BannerContent {
  title: string
  /** The text of each notification, with the notification's id. */
  texts: { id: number; text: string }[]
}

/** Adds a new notification to the banner that shows its title already, or else replaces the banner. */
export function addToBanner(
  shown: BannerContent | undefined,
  { id, title = '', text = '' }: BannerNotification,
): BannerContent {
  if (shown?.title !== title) return { title, texts: [{ id, text }] }
  if (shown.texts.some((item) => item.id === id)) return shown
  return { title, texts: [...shown.texts, { id, text }].slice(-maxTexts) }
}

/** Shows notifications inside the application, because iOS hides them while it is in the foreground. */
export class NotificationBanner {
  readonly content = shallowRef<BannerContent>()
  #cancelHiding = () => {}

  constructor(private readonly qx: Services) {}

  show(notification: BannerNotification) {
    if (!notification.title || !notification.text) return
    this.content.value = addToBanner(this.content.value, notification)
    this.#cancelHiding()
    this.#cancelHiding = this.qx.$qxClock.after(visibleTime, () => this.hide())
  }

  hide() {
    this.#cancelHiding()
    this.content.value = undefined
  }
}
