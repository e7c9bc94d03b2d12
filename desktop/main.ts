import { mkdir } from 'node:fs/promises'
import { Channels } from './server/channels.ts'
import { readConfiguration } from './configuration.ts'
import type { Host } from './host.ts'
import { ignore } from './log.ts'
import type { ConfigOverrides } from './server/page-files.ts'
import { dataFolder, findProfileFolder } from './system/places.ts'
import { launch } from './system/programs.ts'
import { registerScheme, type Launcher } from './system/scheme.ts'
import type { Shell } from './window/shell.ts'
import { becomeOnlyInstance, notifyRunningInstance } from './system/single-instance.ts'

/** Milliseconds to wait before warming up, so that the browser's process has been spawned by then. */
const warmUpDelay = 100

export interface ProgramOptions extends Launcher {
  /** The built page. */
  pageFolder: string
  configOverrides?: ConfigOverrides
  browser: string
  isHeadless: boolean
  /** Command-line arguments; for a second instance, a custom-scheme URL. */
  args: string[]
}

export interface Program {
  /** Resolves when the last window is gone and everything has ended. */
  closed: Promise<void>
  close(): Promise<void>
}

/** Focuses a running instance and passes it the arguments; returns whether there is one. */
export async function callRunningProgram(pageFolder: string, args: string[]): Promise<boolean> {
  const { appId } = await readConfiguration(pageFolder)
  return notifyRunningInstance(dataFolder(appId), args)
}

/** Starts the program. If an instance is running, focuses that instead and returns nothing. */
export async function startProgram(options: ProgramOptions): Promise<Program | undefined> {
  const { pageFolder, browser, isHeadless, args } = options
  const configuration = await readConfiguration(pageFolder)
  const { appId, documentation } = configuration
  const data = dataFolder(appId)
  await mkdir(data, { recursive: true, mode: 0o700 })

  const channels = new Channels()
  let shell: Promise<Shell> | undefined
  const instance = await becomeOnlyInstance(data, args, async ([url]) => {
    try {
      await (await shell)?.showMainWindow()
    } catch (error) {
      // No window can open, or the program is quitting.
      ignore('show the main window')(error)
      return false
    }
    if (url) channels.send('qxAppLaunched', url)
    return true
  })
  if (!instance) return undefined

  let host: Host | undefined
  const end = async () => {
    await host?.close()
    instance.close()
  }
  try {
    // Imported lazily: Playwright is slow to load, and a second instance needs neither module.
    const { startHost } = await import('./host.ts')
    const { ChromiumShell } = await import('./window/chromium-shell.ts')
    host = await startHost({
      configuration,
      pageFolder,
      configOverrides: options.configOverrides,
      channels,
      dataFolder: data,
      shell: async () => shell!,
    })
    const { system } = host
    const profileFolder = await findProfileFolder(appId, browser)
    shell = ChromiumShell.start({
      browser,
      isHeadless,
      ...host,
      profileFolder,
      shortcuts: {
        openDocumentation: () => void system.openExternal(`${documentation}en/Kelvra_Mobile`),
      },
      onWindowEvent: (event) => channels.send('window', event),
    })
    setTimeout(host.warmUp, warmUpDelay).unref()
    const { closed, close } = await shell
    const registered = registerScheme(configuration, options, launch).catch((error) =>
      console.error(`Links cannot open the application: ${error.message}`),
    )
    return { closed: Promise.all([closed, registered]).then(end), close }
  } catch (error) {
    await end()
    throw error
  }
}
