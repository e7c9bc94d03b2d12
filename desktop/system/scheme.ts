import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { pageHost } from '../server/addresses.ts'
import type { Configuration } from '../configuration.ts'
import { applicationsFolder } from './places.ts'
import type { Launch } from './programs.ts'
import { ignore } from '../log.ts'

/** The command and icon with which the system launches the program. */
export interface Launcher {
  command: string[]
  /** The path of an image file. */
  icon: string
}

/**
 * Registers the program as the handler of the custom URL scheme. macOS accepts only application
 * bundles, so nothing happens there.
 */
export async function registerScheme(
  configuration: Configuration,
  { command, icon }: Launcher,
  launch: Launch,
): Promise<void> {
  if (!/^[a-z][a-z0-9+.-]*$/i.test(configuration.scheme)) return
  if (process.platform === 'linux') await registerOnLinux(configuration, { command, icon }, launch)
  if (process.platform === 'win32') await registerOnWindows(configuration, command, launch)
}

async function registerOnLinux(
  { appId, name, scheme }: Configuration,
  launcher: Launcher,
  launch: Launch,
): Promise<void> {
  const entry = `${appId}.desktop`
  const file = join(applicationsFolder(), entry)
  const text = desktopEntry(name, scheme, launcher)
  if ((await readFile(file, 'utf8').catch(ignore('read the desktop entry'))) !== text) {
    await mkdir(applicationsFolder(), { recursive: true })
    await writeFile(file, text)
  }
  await launch('xdg-mime', 'default', entry, `x-scheme-handler/${scheme}`)
}

export function desktopEntry(name: string, scheme: string, { command, icon }: Launcher): string {
  return [
    '[Desktop Entry]',
    'Type=Application',
    `Name=${name.replace(/\s+/g, ' ')}`,
    `Exec=${command.map(quoteArgument).join(' ')} %u`,
    `MimeType=x-scheme-handler/${scheme};`,
    `Icon=${icon}`,
    // Chromium sets WM_CLASS to the page's host; docks match the window to this entry by it.
    `StartupWMClass=${pageHost}`,
    'Categories=Education;',
    'Terminal=false',
    '',
  ].join('\n')
}

/** Quotes an argument of the Exec key, then escapes it as a desktop entry string. */
function quoteArgument(argument: string): string {
  // Outside GNOME and KDE, `xdg-open` takes quotes as part of the program's name.
  if (/^[\p{L}\p{N}_/.@+-]+$/u.test(argument)) return argument
  const quoted = argument.replace(/["`$\\]/g, '\\$&').replaceAll('%', '%%')
  return `"${quoted.replaceAll('\\', '\\\\')}"`
}

async function registerOnWindows(
  { name, scheme }: Configuration,
  command: string[],
  launch: Launch,
): Promise<void> {
  const key = `HKCU\\Software\\Classes\\${scheme}`
  const run = [...command, '%1'].map((argument) => `"${argument}"`).join(' ')
  const set = (...values: string[]) => launch('reg', 'add', ...values, '/f')
  await set(key, '/ve', '/d', `URL:${name}`)
  await set(key, '/v', 'URL Protocol', '/d', '')
  await set(`${key}\\shell\\open\\command`, '/ve', '/d', run)
}
