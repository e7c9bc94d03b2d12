import { defineAsyncComponent, shallowReactive, shallowRef, type Component } from 'vue'
import type { Services } from '@/kernel/services'
import { maskTokens } from '@/core/util/tokens'
import type { ExternalContentOptions } from '../external-content'
import { Popup, type PopupContent } from './popup'

export interface LoadingContent {
  /** Shown below the spinner. */
  text?: string
  /** A component in place of spinner and text; `scope` holds its props. */
  template?: Component
  scope?: Record<string, unknown>
}

/** An image from a site, with its alternative text. */
export interface ImageContent extends ExternalContentOptions {
  url: string
  alt: string
}

/** The props and listeners of a dialog that a service opens. May be reactive. */
export type DialogProps = object & {
  /** Called when the dialog asks to be closed, and when another screen opens. */
  onClose?(): void
}

/**
 * The state of the overlays that belong to no screen: dialogs, popups, the loading overlay, the
 * image viewer and the toast. `QxOverlays` renders it.
 */
export class Overlays {
  readonly popups: Popup[] = shallowReactive([])
  readonly dialogs = shallowReactive(new Map<symbol, { view: Component; props: DialogProps }>())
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

  /**
   * Shows a lazily loaded component built on `QxDialog` or `QxModal`, for services, which have no
   * template to put it in. Returns the function that removes it.
   */
  showDialog<P extends object>(
    load: () => Promise<{ default: Component }>,
    props: P & DialogProps,
  ): () => void {
    const id = Symbol()
    this.dialogs.set(id, { view: defineAsyncComponent(load), props })
    const stopListening = this.qx.$qxNavigation.on('start', () => props.onClose?.())
    return () => {
      stopListening()
      this.dialogs.delete(id)
    }
  }

  /**
   * Blocks the page. There is a single overlay: the newest content shows, and any `endLoading`
   * hides it.
   */
  startLoading(content: LoadingContent) {
    this.loading.value = { ...content, text: content.text && maskTokens(content.text) }
  }

  endLoading() {
    this.loading.value = undefined
  }

  /** Opens the image viewer until the user closes it or navigates. */
  showImage(content: ImageContent) {
    this.image.value = content
    const stopListening = this.qx.$qxNavigation.on('start', () => {
      this.image.value = undefined
      stopListening()
    })
  }

  /** Shows a toast for `duration` milliseconds, or until the next navigation. */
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
