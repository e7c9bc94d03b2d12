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
}`

/** Pages of the browser itself, such as a new tab or its settings, by whatever way they were opened. */
export function isBrowserPage(url: string): boolean {
  return /^(chrome|edge|devtools|view-source):/.test(url)
}
