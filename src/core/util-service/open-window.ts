import type { Services } from '@/kernel/services'
import { promiseWorks } from '@/core/util/promises'

/**
 * Opens a browser window that does not know its opener. Browsers block one that comes seconds after the
 * click, such as after a download, so then the user clicks again. Resolves to null when they decline.
 */
export async function openWindow(
  { $qxLang: language, $qxUtil: util }: Services,
  address: string,
  features?: string,
): Promise<Window | null> {
  const open = () => {
    const opened = window.open(address, '_blank', features)
    if (opened) opened.opener = null
    return opened
  }
  const opened = open()
  if (opened) return opened
  const question = util.showConfirm(language.instant('qx.core.openinbrowser'))
  return (await promiseWorks(question)) ? open() : null
}
