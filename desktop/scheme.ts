/*
 * Tells the operating system which command opens addresses of the application's scheme. After a
 * check of the scheme, Linux gets a desktop entry and an `xdg-mime` default, Windows three
 * registry values under the current user. Both write the same places again on a later run, so
 * repeating the registration leaves no duplicates.
 */
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Configuration } from './configuration.ts'
import { applicationsFolder } from './places.ts'
import type { Launch } from './programs.ts'

/**
 * Makes the program the system's choice for addresses of the application's own scheme. macOS knows only
 * application bundles as such; there it does nothing.
 */
export async function registerScheme(
  configuration: Configuration,
  command: string[],
  launch: Launch,
): Promise<void> {
  // The scheme goes unescaped into a MIME type and a registry key, so only the URL syntax passes:
  // `my-app` does, `1app` and an empty one do not.
  if (!/^[a-z][a-z0-9+.-]*$/i.test(configuration.scheme)) return
  if (process.platform === 'linux') await registerOnLinux(configuration, command, launch)
  if (process.platform === 'win32') await registerOnWindows(configuration, command, launch)
}

async function registerOnLinux(
  { appId, name, scheme }: Configuration,
  command: string[],
  launch: Launch,
): Promise<void> {
  const entry = `${appId}.desktop`
  const file = join(applicationsFolder(), entry)
  const text = desktopEntry(name, scheme, command)
  // An unreadable or absent file counts as empty text and is written; an entry that is already
  // right stays untouched.
  if ((await readFile(file, 'utf8').catch(() => '')) !== text) {
    await mkdir(applicationsFolder(), { recursive: true })
    await writeFile(file, text)
  }
  // Runs even if the entry was unchanged, which renews the choice if another program has taken the
  // scheme.
  await launch('xdg-mime', 'default', entry, `x-scheme-handler/${scheme}`)
}

/**
 * Line breaks in the name become spaces, as they would start a new line of the entry. `%u`, which
 * stands for the address, has to remain outside the quotes.
 */
export function desktopEntry(name: string, scheme: string, command: string[]): string {
  return [
    '[Desktop Entry]',
    'Type=Application',
    `Name=${name.replace(/\s+/g, ' ')}`,
    `Exec=${command.map(quoteArgument).join(' ')} %u`,
    `MimeType=x-scheme-handler/${scheme};`,
    'Categories=Education;',
    'Terminal=false',
    '',
  ].join('\n')
}

/** Quoted for the entry's command line, then escaped as every text of the file. */
function quoteArgument(argument: string): string {
  // Two layers of escaping: `a$b` becomes `a\$b` here and `"a\\$b"` in the file. A percent sign is
  // doubled so that it does not start a field code.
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
  // `/f` overwrites without the question that `reg` would otherwise wait on.
  const set = (...values: string[]) => launch('reg', 'add', ...values, '/f')
  await set(key, '/ve', '/d', `URL:${name}`)
  // Windows recognises a URL scheme by the presence of this value.
  await set(key, '/v', 'URL Protocol', '/d', '')
  await set(`${key}\\shell\\open\\command`, '/ve', '/d', run)
}
