import { existsSync, readFileSync, realpathSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'

/** The program's data folder, for the browser profile and the secret key. */
export function dataFolder(appId: string): string {
  return join(dataFolders[process.platform]?.() ?? linuxDataFolder(), appId)
}

const dataFolders: Partial<Record<NodeJS.Platform, () => string>> = {
  win32: () => process.env.LOCALAPPDATA ?? join(homedir(), 'AppData/Local'),
  darwin: () => join(homedir(), 'Library/Application Support'),
}

/** The browser profile, which holds the page's IndexedDB. */
export function profileFolder(appId: string, browser: string): string {
  // Ubuntu's Chromium is a snap, confined to its own folder.
  if (isSnap(browser)) return join(homedir(), 'snap/chromium/common', appId)
  return join(dataFolder(appId), 'browser')
}

function isSnap(browser: string): boolean {
  if (realpathSync(browser).endsWith('/bin/snap')) return true
  const isScript = statSync(browser).size < 10_000
  return isScript && readFileSync(browser, 'utf8').includes('/snap/bin/')
}

/** The XDG folder of the user's .desktop entries. */
export function applicationsFolder(): string {
  return join(linuxDataFolder(), 'applications')
}

function linuxDataFolder(): string {
  return process.env.XDG_DATA_HOME || join(homedir(), '.local/share')
}

/**
 * The folder of the application's files: below the user's documents, else below the home folder.
 * Empty when there is neither.
 */
export function filesFolder(appId: string): string {
  const parent = [documentsFolder(), homedir()].find((folder) => folder && existsSync(folder))
  return parent ? `${parent.replaceAll('\\', '/').replace(/\/$/, '')}/${appId}/` : ''
}

function documentsFolder(): string {
  const usual = join(homedir(), 'Documents')
  if (process.platform !== 'linux') return usual
  const settings = join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'user-dirs.dirs')
  const named = existsSync(settings)
    ? readFileSync(settings, 'utf8').match(/^XDG_DOCUMENTS_DIR="(.*)"/m)?.[1]
    : undefined
  return named?.replace('$HOME', homedir()) ?? usual
}
