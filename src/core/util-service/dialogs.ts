import { nextTick, type Component } from 'vue'
import { ignore, isProgrammingError, logFailure } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { View } from '@/kernel/navigation/view'
import { qxCoreDontShowError } from '@/core/constants'
import { decodeHTML } from '@/core/text/markup'
import type { LoadingContent } from '@/core/ui/overlays/overlays'
import type { Popup, PopupContent } from '@/core/ui/overlays/popup'
import { isRefusal, textOfFailure, wordsFor } from '@/core/util/failures'

export interface LoadingHandle {
  dismiss(): void
}

export interface LeaveGuard {
  /**
   * Leaves without running the guard, as after a save; closes no other screen. Resolves to false in
   * a detail pane, which stays open.
   */
  back(): Promise<boolean>
  unblock(): void
}

const offlineTexts = ['qx.core.networkerrormsg', 'qx.fileuploader.errormustbeonlinetoupload']

/** Dialogs, toasts and the loading overlay; part of `$qxUtil`. */
export class Dialogs {
  constructor(private readonly qx: Services) {}

  /** Blocks the page with a spinner until the handle is dismissed. */
  showModalLoading(text?: string, needsTranslate = false): LoadingHandle {
    const isReady = text && !needsTranslate
    return startLoading(this.qx, {
      text: isReady ? text : this.qx.$qxLang.instant(text || 'qx.core.loading'),
    })
  }

  /**
   * Like `showModalLoading`, with a custom component; `scope` holds its props and may be reactive.
   */
  showModalLoadingWithTemplate(
    template?: Component,
    { scope }: Pick<LoadingContent, 'scope'> = {},
  ): LoadingHandle {
    return template ? startLoading(this.qx, { template, scope }) : this.showModalLoading()
  }

  /**
   * Runs a user action behind the loading overlay and shows its error, or the `failure` language key when the
   * error has no message. Resolves to whether it succeeded and the same user is still signed in, since what
   * follows must not happen to the next user.
   */
  async perform(
    work: () => Promise<unknown>,
    failure: string,
    loadingText?: string,
  ): Promise<boolean> {
    const { $qxSite: site } = this.qx
    const user = site.getId()
    const loading = this.showModalLoading(loadingText, true)
    try {
      await work()
      return site.getId() === user
    } catch (error) {
      if (site.getId() === user) this.showErrorModalDefault(error, failure)
      return false
    } finally {
      loading.dismiss()
    }
  }

  /** Resolves when the text is shown. */
  async showToast(text: string, needsTranslate = false, duration = 2000): Promise<void> {
    this.qx.$qxOverlays.showToast(needsTranslate ? this.qx.$qxLang.instant(text) : text, duration)
    await nextTick()
  }

  /** Copies a text, and says so in a toast. A failure is only logged. */
  async copyToClipboard(text: string): Promise<void> {
    try {
      await this.qx.$qxEmulatorClipboard.copy(text)
      await this.showToast('qx.core.copiedtoclipboard', true)
    } catch (error) {
      ignore('copy to the clipboard')(error)
    }
  }

  /** Shows a message with one button. Title and message may be language keys. */
  showModal(title: string | undefined, message: string, autocloseTime?: unknown): Popup {
    const { $qxLang: language, $qxOverlays: overlays } = this.qx
    const popup = overlays.openPopup({
      title: title && language.instant(title),
      body: language.instant(message),
    })
    closeAfter(popup, autocloseTime)
    return popup
  }

  /**
   * Resolves when the user confirms; rejects with undefined on cancel, and when the account that the
   * question was asked in is left.
   */
  async showConfirm(
    message: string | PromiseLike<string>,
    title?: string,
    options: Pick<PopupContent, 'okText' | 'cancelText' | 'cssClass' | 'destructive'> = {},
  ): Promise<void> {
    const body = await message
    const answer = await this.qx.$qxOverlays.openPopup({ ...options, title, body, hasCancel: true })
    if (answer === undefined) return Promise.reject()
  }

  /** A `showConfirm` with a red Delete button and the focus on Cancel. */
  confirmDelete(message: string | PromiseLike<string>, title?: string): Promise<void> {
    const okText = this.qx.$qxLang.instant('qx.core.delete')
    return this.showConfirm(message, title, { okText, destructive: true })
  }

  /** Asks for one line of text; rejects with undefined on cancel. */
  async showPrompt(
    body: string,
    title?: string,
    placeholder?: string,
    type = 'password',
  ): Promise<string> {
    const input = { type, placeholder }
    const answer = await this.qx.$qxOverlays.openPopup({ title, body, input, hasCancel: true })
    return answer ?? Promise.reject()
  }

  /** Shows an error: a string, or an object with a message. Programming errors get a general message. */
  showErrorModal(error?: unknown, needsTranslate = false, autocloseTime?: unknown) {
    if (error === qxCoreDontShowError) return
    if (isProgrammingError(error)) {
      return this.showErrorModalDefault(error, 'qx.core.unexpectederror', false, autocloseTime)
    }
    const { $qxLang: language, $qxOverlays: overlays } = this.qx
    const text = textOfFailure(error)
    const body = needsTranslate ? language.instant(text) : text
    const popup = overlays.openPopup({
      title: decodeHTML(language.instant('qx.core.error')),
      isOffline: offlineTexts.some((key) => body === language.instant(key)),
      body,
    })
    closeAfter(popup, autocloseTime)
  }

  /** Shows an error if it is a text or a site's refusal, or else the default (a language key). */
  showErrorModalDefault(
    error: unknown,
    defaultError: string,
    needsTranslate = false,
    autocloseTime?: unknown,
  ) {
    if (wordsFor(error)) {
      this.showErrorModal(error, needsTranslate, autocloseTime)
    } else {
      logFailure('The user sees a default message', error)
      this.showErrorModal(defaultError, true, autocloseTime)
    }
  }

  /** Whether the site itself refused, so that asking it again later would not help. */
  isWebServiceError(error: unknown): boolean {
    return isRefusal(error)
  }

  /**
   * Guards a screen against every way of leaving it. `view` comes from `useView()`; the guard ends
   * when the screen is destroyed.
   */
  blockLeaveView(
    view: Pick<View<unknown>, 'visit' | 'onDestroyed'>,
    canLeave: () => Promise<unknown>,
    visit = view.visit,
  ): LeaveGuard {
    const unblock = visit.hold(() => canLeave())
    view.onDestroyed(unblock)
    return { back: () => this.qx.$qxNavigation.close(visit), unblock }
  }
}

function startLoading({ $qxOverlays: overlays }: Services, content: LoadingContent): LoadingHandle {
  return { dismiss: overlays.startLoading(content) }
}

/** `time` is in milliseconds, or a promise. */
function closeAfter(popup: Popup, time: unknown) {
  if (time instanceof Promise) void time.then(() => popup.close())
  const milliseconds = parseInt(String(time), 10)
  if (milliseconds > 0) setTimeout(() => popup.close(), milliseconds)
}
