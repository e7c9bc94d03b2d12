import type { CDPSession } from 'playwright-core'

/** What the application menu would offer besides the browser's own editing keys. */
export interface Shortcuts {
  openDocumentation(): void
}

const keys: Record<string, string> = { q: 'quit', h: 'openDocumentation' }

/** A world of the document that the page's own scripts cannot see. */
const world = 'shortcuts'

/** The menu's shortcuts work in windows that have no menu bar, whatever page they show. */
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
  // A document that arrives while this script is being added gets it twice.
  event.stopImmediatePropagation()
  if (!event.repeat) pressed(key)
}, true)`
