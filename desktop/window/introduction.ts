import { contentSuffix, pageOrigin } from '../server/addresses.ts'
import type { HostFacts } from '../host-api.ts'

/** The main window's minimum width and height. */
const minSize = 400

/**
 * The main window's init script. It hands the page the secret for its calls, which the application waits
 * for before it boots, and enforces what Chromium has no setting for. The window's frames get nothing.
 * Running it twice in a document is harmless.
 */
export function introduce(introduction: { secret: string; facts: HostFacts }): string {
  return `if (window === top && location.origin === '${pageOrigin}' && !window.qxHost) {
    window.qxHost = ${JSON.stringify(introduction)}
    dispatchEvent(new Event('qxhost'))

    const style = new CSSStyleSheet()
    style.replaceSync('textarea { resize: none }')
    document.adoptedStyleSheets.push(style)

    addEventListener('resize', () => {
      const width = Math.max(outerWidth, ${minSize})
      const height = Math.max(outerHeight, ${minSize})
      if (width !== outerWidth || height !== outerHeight) resizeTo(width, height)
    })
  }`
}

/**
 * An init script for downloaded pages alone, and for the blank frames in them. It is apart from the
 * main window's, whose source holds the secret: this one calls functions of the pages around, and a
 * function can read its caller's source.
 */
export function forDownloadedPages(script: string): string {
  return `if ((location.hostname || origin).endsWith('${contentSuffix}')) { ${script} }`
}
