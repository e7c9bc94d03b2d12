import { shallowReactive, shallowRef, type Component } from 'vue'
import type { Services } from '@/kernel/services'
import { maskTokens } from '@/core/util/tokens'
import type { ExternalContentOptions } from '../external-content'
import { Popup, type PopupContent } from './popup'

export interface LoadingContent {
  /** Stands below the spinner. */
  text?: string
  /** A view in place of both, and the properties that it shows. */
  template?: Component
  scope?: Record<string, unknown>
}

/** An image of a site, and what it shows. */
export interface ImageContent extends ExternalContentOptions {
  url: string
  alt: string
}

/**
 * What lies above the screens and belongs to none of them: popups, one loading overlay, one image and
 * one toast. `QxOverlays` shows them.
 */
export class Overlays {
  readonly popups: Popup[] = shallowReactive([])
  readonly loading = shallowRef<LoadingContent>()
  readonly image = shallowRef<ImageContent>()
  readonly toast = shallowRef<{ text: string }>()
  #endToast = () => {}

  constructor(private readonly qx: Services) {}

  openPopup(content: PopupContent): Popup {
    const popup = new Popup({
      ...content,
      title: content.title && maskTokens(content.title),
      body: content.body && maskTokens(content.body),
    })
    this.popups.push(popup)
    void popup.then(() => this.popups.splice(this.popups.indexOf(popup), 1))
    return popup
  }

  /** Blocks the page. There is one overlay: the newest content shows, and any end is the end of it. */
  startLoading(content: LoadingContent) {
    this.loading.value = { ...content, text: content.text && maskTokens(content.text) }
  }

  endLoading() {
    this.loading.value = undefined
  }

  /** Shows an image on the whole window, until the user closes it or another screen opens. */
  showImage(content: ImageContent) {
    this.image.value = content
    const stopListening = this.qx.$qxNavigation.on('start', () => {
      this.image.value = undefined
      stopListening()
    })
  }

  /** Shows a line of text for some milliseconds, at most until the screen changes. */
  showToast(text: string, duration: number) {
    this.#endToast()
    this.toast.value = { text: maskTokens(text) }
    const timer = setTimeout(() => this.#endToast(), duration)
    const stopListening = this.qx.$qxNavigation.on('start', () => this.#endToast())
    this.#endToast = () => {
      clearTimeout(timer)
      stopListening()
      this.toast.value = undefined
    }
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxOverlays: Overlays
  }
}
