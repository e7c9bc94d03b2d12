import type { BrowserContext } from 'playwright-core'
import { ignore } from '../log.ts'

/**
 * Chromium's shortcuts that open the browser itself: tabs and windows, help, downloads, bookmarks,
 * saving, the page source, the developer tools, and the dialog that clears the application's data.
 * An application window offers every key to the page first, so `preventDefault` disables them.
 * Editing, find, zoom, print, reload and full screen stay.
 */
const shortcuts = [
  ...['F1', 'F7', 'F12', 'Shift+Escape', 'Alt+Home'],
  ...['d', 'j', 'l', 'n', 'o', 's', 't', 'u'].map((key) => `Command+${key}`),
  ...['a', 'b', 'c', 'd', 'Delete', 'i', 'j', 'm', 'n', 'o', 't'].map(
    (key) => `Command+Shift+${key}`,
  ),
  ...['BrowserHome', 'BrowserSearch', 'BrowserFavorites'],
]

/**
 * Runs in every frame. The events still reach the page's own listeners. Ctrl+U underlines in a rich
 * text editor, and text fields keep their context menu.
 */
export const disableBrowserCommands = `{
  const shortcuts = ${JSON.stringify(shortcuts)}
  const nameOf = (event) => {
    const isMac = navigator.platform.startsWith('Mac')
    // On a non-Latin layout Chromium goes by the key code.
    const isLetter = event.keyCode >= 65 && event.keyCode <= 90
    return [
      (isMac ? event.metaKey : event.ctrlKey) && 'Command',
      event.altKey && 'Alt',
      event.shiftKey && 'Shift',
      isLetter ? String.fromCharCode(event.keyCode).toLowerCase() : event.key,
    ].filter(Boolean).join('+')
  }
  addEventListener('keydown', (event) => {
    const name = nameOf(event)
    const underlines = name === 'Command+u' && event.composedPath()[0].isContentEditable
    if (shortcuts.includes(name) && !underlines) event.preventDefault()
  }, true)
  addEventListener('contextmenu', (event) => {
    if (!event.composedPath()[0].matches?.(':read-write')) event.preventDefault()
  }, true)
  // Chromium opens a dropped file or link, also a file that is dropped on a text field.
  addEventListener('dragover', (event) => {
    const { dataTransfer: dropped } = event
    const isText = !dropped.types.includes('Files')
    if (event.defaultPrevented || (isText && event.composedPath()[0].matches?.(':read-write'))) return
    event.preventDefault()
    dropped.dropEffect = 'none'
  })
}`

/**
 * Closes pages of the browser itself, such as a new tab, its settings or the developer tools, by
 * whatever way they are opened. Watches CDP targets, because Playwright hides the developer tools.
 */
export async function closeBrowserPages(context: BrowserContext): Promise<void> {
  const browser = await context.browser()?.newBrowserCDPSession()
  if (!browser) return
  for (const event of ['Target.targetCreated', 'Target.targetInfoChanged'] as const) {
    browser.on(event, ({ targetInfo: { targetId, type, url } }) => {
      if (!isBrowserPage(type, url)) return
      browser.send('Target.closeTarget', { targetId }).catch(ignore('close a browser page'))
    })
  }
  await browser.send('Target.setDiscoverTargets', { discover: true })
}

/** Print preview and other parts of the browser's interface have chrome: URLs, too, but are not closed. */
function isBrowserPage(type: string, url: string): boolean {
  if (url.startsWith('devtools:')) return true
  return type === 'page' && /^(chrome|edge|view-source):(?!\/\/print\b)/.test(url)
}
