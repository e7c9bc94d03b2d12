import { mkdir } from 'node:fs/promises'
import { Channels } from './server/channels.ts'
import { readConfiguration } from './configuration.ts'
import type { Host } from './host.ts'
import { dataFolder, profileFolder } from './system/places.ts'
import { launch } from './system/programs.ts'
import { registerScheme, type Starter } from './system/scheme.ts'
import type { Shell } from './window/shell.ts'
import { becomeOnlyInstance, tellRunningInstance } from './system/single-instance.ts'

export interface ProgramOptions extends Starter {
  /** The built page. */
  pageFolder: string
  browser: string
  isHeadless: boolean
  /** What this start was given; for a later one an address of the application's own scheme. */
  args: string[]
}

export interface Program {
  /** Resolves when the last window is gone and everything has ended. */
  closed: Promise<void>
  close(): Promise<void>
}

/** Brings the application to the front and hands it the arguments; answers whether it runs. */
export async function callRunningProgram(pageFolder: string, args: string[]): Promise<boolean> {
  const { appId } = await readConfiguration(pageFolder)
  return tellRunningInstance(dataFolder(appId), args)
}

/** Opens the application. Where it runs already, that instance comes to the front instead. */
export async function startProgram(options: ProgramOptions): Promise<Program | undefined> {
  const { pageFolder, browser, isHeadless, args } = options
  const configuration = await readConfiguration(pageFolder)
  const { appId, documentation } = configuration
  const data = dataFolder(appId)
  await mkdir(data, { recursive: true, mode: 0o700 })

  const channels = new Channels()
  let shell: Promise<Shell> | undefined
  const instance = await becomeOnlyInstance(data, args, async ([url]) => {
    // It fails only when no window can open, or the program ends at this moment.
    await shell?.then((shell) => shell.showMainWindow()).catch(() => {})
    if (url) channels.send('qxAppLaunched', url)
  })
  if (!instance) return undefined

  let host: Host | undefined
  const end = async () => {
    instance.close()
    await host?.close()
  }
  try {
    // They take long to load, and a later start, such as by a link, needs neither.
    const { startHost } = await import('./host.ts')
    const { ChromiumShell } = await import('./window/chromium-shell.ts')
    host = await startHost({
      configuration,
      pageFolder,
      channels,
      dataFolder: data,
      shell: async () => shell!,
    })
    const { system } = host
    shell = ChromiumShell.start({
      browser,
      isHeadless,
      ...host,
      profileFolder: profileFolder(appId, browser),
      shortcuts: {
        openDocumentation: () => void system.openExternal(`${documentation}en/Kelvra_Mobile`),
      },
      onWindowEvent: (event) => channels.send('window', event),
    })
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
