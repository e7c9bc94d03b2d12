/*
 * Offers a set of file pickers in a sheet and turns the user's choice into one promise. The
 * constructor collects the buttons, opens the sheet and starts a timer for their `afterRender`
 * hooks. A pressed button runs its action, whose answer is either a finished upload or a local
 * file that goes on to the helper. Completing and cancelling both close the sheet before they
 * settle the promise, whereas a failed pick leaves it pending.
 */
import { shallowReactive } from 'vue'
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { mustBeOnline } from './checks'
import type { PickerButton, PickAnswer, PickParams, PickResult } from './delegate'

export interface SelectionOptions {
  maxSize: number
  upload: boolean
  allowOffline: boolean
  title?: string
  /** The names of the pickers to offer; all when absent. */
  filterMethods?: string[]
  mimetypes?: string[]
}

/** Milliseconds after which the sheet's buttons are in the document. */
const renderDelay = 500

/** One opening of the picker sheet. It stays open after a failure, so that the user can pick again. */
export class FileSelection {
  /**
   * Settles once: if the user cancels while an action still runs, its late result changes nothing.
   */
  readonly #outcome = Promise.withResolvers<PickResult>()
  readonly #sheet: { isPicking: boolean }
  readonly #closeSheet: () => void
  readonly #renderTimer: number

  constructor(
    private readonly qx: Services,
    private readonly options: SelectionOptions,
  ) {
    const { upload, title, filterMethods, mimetypes } = options
    // An absent `filterMethods` lets each button through, but an empty list lets none through,
    // because `??` replaces only a missing answer, not `false`.
    const buttons = qx.$qxFileUploaderDelegate
      .getHandlers(mimetypes)
      .filter(({ name }) => filterMethods?.includes(name) ?? true)
    const sheet = shallowReactive({
      title: title || qx.$qxLang.instant(`qx.fileuploader.${upload ? 'upload' : 'select'}afile`),
      buttons,
      isPicking: false,
      onPick: (button: PickerButton) => void this.#pick(button),
      onClose: () => this.cancel(),
    })
    this.#sheet = sheet
    this.#closeSheet = qx.$qxOverlays.showDialog(() => import('./ui/PickerSheet.vue'), sheet)
    this.#renderTimer = window.setTimeout(() => {
      for (const button of buttons) button.afterRender?.(...this.#paramsOf(button))
    }, renderDelay)
  }

  /** The file that the user picks. Rejects, without a message, when the user cancels. */
  get result(): Promise<PickResult> {
    return this.#outcome.promise
  }

  complete(result: PickResult) {
    this.#close()
    this.#outcome.resolve(result)
  }

  cancel() {
    this.#close()
    this.#outcome.reject()
  }

  /**
   * Stopping the timer keeps the `afterRender` hooks from running for a sheet that closes within
   * the first 500 ms.
   */
  #close() {
    clearTimeout(this.#renderTimer)
    this.#closeSheet()
  }

  async #pick(button: PickerButton) {
    const { $qxApp: app, $qxUtil: util } = this.qx
    if (!button.action) return
    // Checked before `isPicking` is set, so this early return has nothing to reset.
    if (!this.options.allowOffline && !app.isOnline())
      return util.showErrorModal(mustBeOnline, true)
    this.#sheet.isPicking = true
    try {
      this.complete(await this.#resultOf(await button.action(...this.#paramsOf(button))))
    } catch (error) {
      // A rejection without a value shows no message; the sheet just becomes usable again.
      if (error) util.showErrorModal(error)
    }
    this.#sheet.isPicking = false
  }

  async #resultOf(answer: PickAnswer): Promise<PickResult> {
    if (answer.uploaded) return answer.result
    const { $qxFileUploaderHelper: helper, $qxFS: files } = this.qx
    const { maxSize, upload, allowOffline } = this.options
    const { fileEntry, path } = answer
    // An entry in the answer wins over a path. A path is looked up with `getFile` first, and with
    // `getExternalFile` only if that fails.
    const entry =
      fileEntry ??
      (path &&
        (await files
          .getFile(path)
          .catch(ignore('find the file in our own folder', () => files.getExternalFile(path)))))
    if (!entry) return this.qx.$qxLang.translateAndReject('qx.fileuploader.errornofile')
    return helper.uploadFileEntry(entry, !!answer.delete, maxSize, upload, allowOffline)
  }

  #paramsOf({ mimetypes }: PickerButton): PickParams {
    const { maxSize, upload, allowOffline } = this.options
    return [maxSize, upload, allowOffline, mimetypes]
  }
}
