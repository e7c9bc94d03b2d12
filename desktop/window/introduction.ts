import { contentHost, pageOrigin } from '../server/addresses.ts'
import type { HostFacts } from '../host-api.ts'

/** The least width and height of the main window. */
const leastSize = 400

/**
 * Runs in the main window before the page's own scripts: it hands over what the page needs to call, and
 * gives the window what the browser has no setting for. Of its frames only those with downloaded pages
 * get something: the page's own script for them.
 */
export function introduce(
  introduction: { secret: string; facts: HostFacts },
  frameScript: string,
): string {
  return `if (window === top && location.origin === '${pageOrigin}') {
    window.qxHost = ${JSON.stringify(introduction)}

    const style = new CSSStyleSheet()
    style.replaceSync('textarea { resize: none }')
    document.adoptedStyleSheets.push(style)

    addEventListener('resize', () => {
      const width = Math.max(outerWidth, ${leastSize})
      const height = Math.max(outerHeight, ${leastSize})
      if (width !== outerWidth || height !== outerHeight) resizeTo(width, height)
    })
  } else if (location.hostname.endsWith('.${contentHost}')) {
    ${frameScript}
  }`
}
