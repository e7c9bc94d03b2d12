import { nextTick, type Component } from 'vue'
import type { Services } from '@/kernel/services'
import type { View } from '@/kernel/navigation/view'
import { qxCoreDontShowError } from '@/core/constants'
import { decodeHTML, decodeMessage } from '@/core/text/markup'
import type { LoadingContent } from '@/core/ui/overlays/overlays'
import type { Popup, PopupContent } from '@/core/ui/overlays/popup'
import { isRefusal, textOfFailure } from '@/core/util/failures'

export interface LoadingHandle {
  dismiss(): void
}

export interface LeaveGuard {
  /**
   * Leaves the screen without asking, as after a successful save. Answers false where it stays, such as
   * beside a list.
   */
  back(): Promise<boolean>
  unblock(): void
}

const offlineTexts = ['qx.core.networkerrormsg', 'qx.fileuploader.errormustbeonlinetoupload']

/** How the application speaks to the user and asks; part of `$qxUtil`. */
export class Dialogs {
  constructor(private readonly qx: Services) {}

  /** Blocks the page with a spinner until the handle is dismissed. */
  showModalLoading(text?: string, needsTranslate = false): LoadingHandle {
    const isReady = text && !needsTranslate
    return startLoading(this.qx, {
      text: isReady ? text : this.qx.$qxLang.instant(text || 'qx.core.loading'),
    })
  }

  /** The same with a view of its own; `scope` holds the view's properties and may be reactive. */
  showModalLoadingWithTemplate(
    template?: Component,
    { scope }: Pick<LoadingContent, 'scope'> = {},
  ): LoadingHandle {
    return template ? startLoading(this.qx, { template, scope }) : this.showModalLoading()
  }

  /**
   * Does what the user has asked for: the page waits meanwhile, and a failure is told, with the text of
   * a language key when it has none of its own. Answers whether it worked.
   */
  async perform(
    work: () => Promise<unknown>,
    failure: string,
    loadingText?: string,
  ): Promise<boolean> {
    const loading = this.showModalLoading(loadingText, true)
    try {
      await work()
      return true
    } catch (error) {
      this.showErrorModalDefault(error, failure)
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

  /** Never fails; the user hears only of success. */
  async copyToClipboard(text: string): Promise<void> {
    try {
      await this.qx.$qxEmulatorClipboard.copy(text)
      await this.showToast('qx.core.copiedtoclipboard', true)
    } catch {
      // Nothing is lost: the user sees the text and can copy it by hand.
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

  /** Resolves when the user agrees, rejects with nothing when not. */
  async showConfirm(
    message: string | PromiseLike<string>,
    title?: string,
    options: Pick<PopupContent, 'okText' | 'cancelText' | 'cssClass'> = {},
  ): Promise<void> {
    const body = await message
    const answer = await this.qx.$qxOverlays.openPopup({ ...options, title, body, hasCancel: true })
    if (answer === undefined) return Promise.reject()
  }

  /** Asks for one line of text; rejects with nothing when the user declines. */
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

  /** Tells the user of a failure: a text, or a record that holds one. */
  showErrorModal(error?: unknown, needsTranslate = false, autocloseTime?: unknown) {
    const { $qxLang: language, $qxOverlays: overlays } = this.qx
    const text = textOfFailure(error)
    const body = decodeMessage(needsTranslate ? language.instant(text) : text)
    const popup = overlays.openPopup({
      title: decodeHTML(language.instant('qx.core.error')),
      isOffline: offlineTexts.some((key) => body === language.instant(key)),
      body,
    })
    closeAfter(popup, autocloseTime)
  }

  /** Tells the user of a rejection: its text, or the default (a language key) when it has none. */
  showErrorModalDefault(
    error: unknown,
    defaultError: string,
    needsTranslate = false,
    autocloseTime?: unknown,
  ) {
    if (error === qxCoreDontShowError) return
    if (error && typeof error === 'string')
      this.showErrorModal(error, needsTranslate, autocloseTime)
    else this.showErrorModal(defaultError, true, autocloseTime)
  }

  /** Whether the site itself refused, so that asking it again later would not help. */
  isWebServiceError(error: unknown): boolean {
    return isRefusal(error, this.qx.$qxLang)
  }

  /**
   * Asks before the user leaves a screen, whichever way they go back. `view` is what `useView()`
   * gave the screen; the guard ends with it.
   */
  blockLeaveView(
    view: Pick<View<unknown>, 'visit' | 'onDestroyed'>,
    canLeave: () => Promise<unknown>,
    visit = view.visit,
  ): LeaveGuard {
    const unblock = visit.hold(() => canLeave())
    view.onDestroyed(unblock)
    const back = async () => !visit.outer && this.qx.$qxNavigation.back(1, { force: true })
    return { back, unblock }
  }
}

function startLoading({ $qxOverlays: overlays }: Services, content: LoadingContent): LoadingHandle {
  overlays.startLoading(content)
  let isOpen = true
  return {
    dismiss() {
      if (isOpen) overlays.endLoading()
      isOpen = false
    },
  }
}

function closeAfter(popup: Popup, time: unknown) {
  const milliseconds = parseInt(String(time), 10)
  if (milliseconds > 0) setTimeout(() => popup.close(), milliseconds)
}
