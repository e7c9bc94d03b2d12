import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { pageHost } from '../server/addresses.ts'
import type { Configuration } from '../configuration.ts'
import { applicationsFolder } from './places.ts'
import type { Launch } from './programs.ts'

/** How the system starts the program and shows it among others. */
export interface Starter {
  command: string[]
  /** A picture file. */
  icon: string
}

/**
 * Makes the program the system's choice for addresses of the application's own scheme. macOS knows only
 * application bundles as such; there it does nothing.
 */
export async function registerScheme(
  configuration: Configuration,
  { command, icon }: Starter,
  launch: Launch,
): Promise<void> {
  if (!/^[a-z][a-z0-9+.-]*$/i.test(configuration.scheme)) return
  if (process.platform === 'linux') await registerOnLinux(configuration, { command, icon }, launch)
  if (process.platform === 'win32') await registerOnWindows(configuration, command, launch)
}

async function registerOnLinux(
  { appId, name, scheme }: Configuration,
  starter: Starter,
  launch: Launch,
): Promise<void> {
  const entry = `${appId}.desktop`
  const file = join(applicationsFolder(), entry)
  const text = desktopEntry(name, scheme, starter)
  if ((await readFile(file, 'utf8').catch(() => '')) !== text) {
    await mkdir(applicationsFolder(), { recursive: true })
    await writeFile(file, text)
  }
  await launch('xdg-mime', 'default', entry, `x-scheme-handler/${scheme}`)
}

export function desktopEntry(name: string, scheme: string, { command, icon }: Starter): string {
  return [
    '[Desktop Entry]',
    'Type=Application',
    `Name=${name.replace(/\s+/g, ' ')}`,
    `Exec=${command.map(quoteArgument).join(' ')} %u`,
    `MimeType=x-scheme-handler/${scheme};`,
    `Icon=${icon}`,
    // The browser calls its window after the page's host; docks find the entry by it.
    `StartupWMClass=${pageHost}`,
    'Categories=Education;',
    'Terminal=false',
    '',
  ].join('\n')
}

/** Quoted for the entry's command line, then escaped as every text of the file. */
function quoteArgument(argument: string): string {
  // Outside the large desktops `xdg-open` takes quotes for a part of the name, and finds no program.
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
