import { ExpectedError } from '@/kernel/log'
/** The system's clipboard. */
export class EmulatorClipboard {
  /** Rejects when the browser does not let the page write. */
  async copy(text: string): Promise<void> {
    if (navigator.clipboard) await navigator.clipboard.writeText(text)
    else copyWithCommand(text)
  }

  async paste(): Promise<string> {
    return navigator.clipboard.readText()
  }
}

/** The Clipboard API needs a secure context; execCommand does not. */
function copyWithCommand(text: string) {
  const area = document.createElement('textarea')
  area.setAttribute('aria-hidden', 'true')
  area.style.cssText = 'position: fixed; left: -10000px'
  area.value = text
  document.body.append(area)
  area.select()
  const isCopied = document.execCommand('copy')
  area.remove()
  if (!isCopied) throw new ExpectedError('The browser did not copy the text.')
}

declare module '@/kernel/services' {
  interface Services {
    $qxEmulatorClipboard: EmulatorClipboard
  }
}
