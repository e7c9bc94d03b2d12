import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { chromium, type BrowserContext } from 'playwright-core'
import { findBrowser } from '../../scripts/browser.mjs'
import { startProgram, type ProgramOptions } from '../main.ts'

/** Makes a folder this process's home directory. Returns the function that undoes it. */
export function useHomeFolder(home: string): () => void {
  mkdirSync(join(home, 'Documents'), { recursive: true })
  const before = { ...process.env }
  const changes = { HOME: home, USERPROFILE: home, LOCALAPPDATA: home }
  const names = Object.keys(changes).concat('XDG_DATA_HOME', 'XDG_CONFIG_HOME')
  for (const name of names) delete process.env[name]
  Object.assign(process.env, changes)
  return () => {
    for (const name of names) delete process.env[name]
    Object.assign(process.env, before)
  }
}

/**
 * Starts the real desktop program headless and returns Playwright's handles to it; nothing when another
 * instance runs. `prepare` sees the browser context before the program does.
 */
export async function startHeadless(
  options: Partial<ProgramOptions> & { pageFolder: string },
  prepare: (context: BrowserContext) => unknown = () => {},
  switches: string[] = [],
) {
  let context: BrowserContext | undefined
  const launch = chromium.launchPersistentContext
  chromium.launchPersistentContext = async (folder, launchOptions) => {
    const args = [...(launchOptions?.args ?? []), ...switches]
    context = await launch.call(chromium, folder, { ...launchOptions, args })
    await prepare(context)
    return context
  }
  const program = await startProgram({
    isHeadless: true,
    args: [],
    command: ['kelvra'],
    icon: '',
    browser: findBrowser()!,
    ...options,
    // Otherwise the program would use the system's language.
    configOverrides: { forcedefaultlanguage: 'true', ...options.configOverrides },
  }).finally(() => (chromium.launchPersistentContext = launch))
  if (!program || !context) return undefined
  const close = async () => {
    await program.close()
    await program.closed
  }
  return { context, page: context.pages()[0], close }
}
