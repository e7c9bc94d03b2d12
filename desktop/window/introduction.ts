import { contentHost, pageOrigin } from '../server/addresses.ts'
import type { HostFacts } from '../host-api.ts'

/** The main window's minimum width and height. */
const minSize = 400

/**
 * The main window's init script. It hands the page the secret for its calls, which the application waits
 * for before it boots, and enforces what Chromium has no setting for. Among the window's frames, only
 * downloaded pages get something: `frameScript`. Running it twice in a document is harmless.
 */
export function introduce(
  introduction: { secret: string; facts: HostFacts },
  frameScript: string,
): string {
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
  } else if (location.hostname.endsWith('.${contentHost}')) {
    ${frameScript}
  }`
}
