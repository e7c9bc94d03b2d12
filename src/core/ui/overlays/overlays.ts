import { computed, defineAsyncComponent, shallowReactive, shallowRef, type Component } from 'vue'
import type { Visit } from '@/kernel/navigation/visit'
import type { Services } from '@/kernel/services'
import { qxCoreEventLogin, qxCoreEventLogout } from '@/core/events'
import { decodeMessage } from '@/core/text/markup'
import { isSameJson } from '@/core/util/records'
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
  /** Called when the dialog asks to be closed, and when another screen or account opens. */
  onClose?(): void
}

export interface ServiceDialog {
  view: Component
  props: DialogProps
  /** The screen on which the dialog was opened. */
  visit?: Visit
}

/**
 * The state of the overlays that belong to no screen: dialogs, popups, the loading overlay and the toast.
 * `QxOverlays` renders it.
 */
export class Overlays {
  readonly popups: Popup[] = shallowReactive([])
  readonly dialogs = shallowReactive(new Map<symbol, ServiceDialog>())
  readonly #running = shallowReactive(new Set<LoadingContent>())
  /** The newest content of the loading overlay. */
  readonly loading = computed(() => [...this.#running].at(-1))
  readonly toast = shallowRef<{ text: string }>()
  #endToast = () => {}

  constructor(private readonly qx: Services) {}

  openPopup(content: PopupContent): Popup {
    const popup = new Popup({
      ...content,
      title: content.title && maskTokens(content.title),
      body: content.body && maskTokens(decodeMessage(content.body)),
    })
    // Shows equal messages once: a lost connection, for example, makes all downloads fail with the same one.
    const shown = this.popups.find((each) => isSameJson(each.content, popup.content))
    if (shown && !content.hasCancel) return shown
    this.popups.push(popup)
    // A message can still be read in the next account, but a question would be answered there.
    const stopListening = content.hasCancel && this.#onAccountLeft(() => popup.close())
    void popup.then(() => {
      if (stopListening) stopListening()
      this.popups.splice(this.popups.indexOf(popup), 1)
    })
    return popup
  }

  /** Calls the listener once the account that is current now no longer is. */
  #onAccountLeft(listener: () => void): () => void {
    const { $qxEvents: events, $qxSite: site } = this.qx
    const siteId = site.getId()
    const check = () => void (site.getId() !== siteId && listener())
    const observers = [events.on(qxCoreEventLogin, check), events.on(qxCoreEventLogout, check)]
    return () => observers.forEach((observer) => observer.off())
  }

  /**
   * Shows a lazily loaded component built on `QxDialog` or `QxModal`, for services, which have no
   * template to put it in. Returns the function that removes it.
   */
  showDialog<P extends object>(
    load: () => Promise<{ default: Component }>,
    props: P & DialogProps,
  ): () => void {
    const { $qxNavigation: navigation } = this.qx
    const id = Symbol()
    const visit = navigation.current
    const close = () => props.onClose?.()
    let isLoaded = false
    const view = defineAsyncComponent(() => load().finally(() => (isLoaded = true)))
    const remove = () => {
      for (const stop of stopListening) stop()
      this.dialogs.delete(id)
    }
    this.dialogs.set(id, { view, props, visit })
    const stopListening = [
      // Until the dialog has loaded, it is closed here; afterwards it follows its screen by itself.
      navigation.on('start', () => isLoaded || close()),
      navigation.on('end', () => visit && !navigation.isOpen(visit) && close()),
      this.#onAccountLeft(() => {
        close()
        // The next user could not close a dialog that stays until its work ends, such as an upload.
        remove()
      }),
    ]
    return remove
  }

  /** Blocks the page until the returned function is called, and longer while other operations run. */
  startLoading(content: LoadingContent): () => void {
    const shown = { ...content, text: content.text && maskTokens(content.text) }
    this.#running.add(shown)
    return () => void this.#running.delete(shown)
  }

  /** Unblocks the page, even if operations still run. */
  endLoading() {
    this.#running.clear()
  }

  /** Opens the image viewer until the user closes it or navigates. */
  showImage(image: ImageContent) {
    const load = () => import('../image-viewer/QxImageViewer.vue')
    const close: () => void = this.showDialog(load, { image, onClose: () => close() })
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
