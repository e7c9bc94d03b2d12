import type { Services } from '@/kernel/services'
import { parseInertly } from '@/core/util/inert'

/** Milliseconds. The text is longer than that of other toasts. */
const toastDuration = 6000

const countPictures = (root?: ParentNode | null) => root?.querySelectorAll('img').length ?? 0

/** Tells the user that a pasted picture, such as a screenshot, is lost, because no field takes one. */
export function reportLostPictures(qx: Services) {
  document.addEventListener('paste', ({ clipboardData: transfer, target }) => {
    if (!transfer || !(target instanceof Element)) return
    // Rich text can have pictures that have a URL. A plain field only takes text.
    const richText = target.closest('[contenteditable]')
    const pictures = richText && countPictures(parseInertly(transfer.getData('text/html')))
    const expected = pictures || (transfer.getData('text/plain') ? 0 : transfer.files.length)
    const before = countPictures(richText)
    setTimeout(() => {
      if (countPictures(richText) - before >= expected) return
      void qx.$qxUtil.showToast('qx.core.picturesnotpasted', true, toastDuration)
    })
  })
}
