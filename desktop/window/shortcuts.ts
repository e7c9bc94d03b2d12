import type { CDPSession } from 'playwright-core'

/** The application menu's commands, besides Chromium's own editing keys. */
export interface Shortcuts {
  openDocumentation(): void
}

const keys: Record<string, string> = { q: 'quit', h: 'openDocumentation' }

/** An isolated world, so that the page's scripts cannot call the binding. */
const world = 'shortcuts'

/** Handles the menu's shortcuts in a window without a menu bar, on any page. */
export async function listenForShortcuts(
  session: CDPSession,
  actions: Shortcuts & { quit(): void },
): Promise<void> {
  session.on('Runtime.bindingCalled', ({ name, payload }) => {
    if (name === 'pressed') actions[keys[payload] as keyof typeof actions]?.()
  })
  await session.send('Runtime.enable')
  await session.send('Runtime.addBinding', { name: 'pressed', executionContextName: world })
  await session.send('Page.enable')
  await session.send('Page.addScriptToEvaluateOnNewDocument', {
    source: `(${script})(${JSON.stringify(Object.keys(keys))})`,
    worldName: world,
    runImmediately: true,
  })
}

const script = `(keys) => addEventListener('keydown', (event) => {
  const command = navigator.platform.startsWith('Mac') ? event.metaKey : event.ctrlKey
  const key = event.key.toLowerCase()
  if (!event.isTrusted || !command || event.altKey || event.shiftKey || !keys.includes(key)) return
  event.preventDefault()
  // A document that loads while this script is being added runs it twice.
  event.stopImmediatePropagation()
  if (!event.repeat) pressed(key)
}, true)`
