import { existsSync, readFileSync, realpathSync, statSync } from 'node:fs'
import { cp, mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { ignore } from '../log.ts'

/** The program's data folder, for the browser profile and the secret key. */
export function dataFolder(appId: string): string {
  return join(dataFolders[process.platform]?.() ?? linuxDataFolder(), appId)
}

const dataFolders: Partial<Record<NodeJS.Platform, () => string>> = {
  win32: () => process.env.LOCALAPPDATA ?? join(homedir(), 'AppData/Local'),
  darwin: () => join(homedir(), 'Library/Application Support'),
}

/**
 * The browser profile, which holds the page's IndexedDB. It moves along when the user changes from a snap to
 * an ordinary browser, or back.
 */
export async function findProfileFolder(appId: string, browser: string): Promise<string> {
  const ordinary = join(dataFolder(appId), 'browser')
  // Ubuntu's Chromium is a snap, confined to its own folder, which is deleted when it is uninstalled.
  const confined = join(homedir(), 'snap/chromium/common', appId)
  const [own, other] = isSnap(browser) ? [confined, ordinary] : [ordinary, confined]
  if (hasPageData(own) || !hasPageData(other)) return own
  try {
    await rm(own, { recursive: true, force: true })
    await mkdir(dirname(own), { recursive: true })
    await rename(other, own)
    return own
  } catch (error) {
    ignore('move the browser profile')(error)
    return other
  }
}

function hasPageData(profileFolder: string): boolean {
  return existsSync(join(profileFolder, 'Default/IndexedDB'))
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
 * The folder of the application's files: below the user's documents, else below the home folder. The one in
 * use is kept when the desktop names another documents folder, as it does after a change of language.
 * Empty when none can be made.
 */
export async function openFilesFolder(appId: string): Promise<string> {
  const record = join(dataFolder(appId), 'files-folder')
  const last = await readFile(record, 'utf8').catch(ignore('read where the files are'))
  const usual = [documentsFolder(), homedir()]
    .filter((parent) => parent && existsSync(parent))
    .map((parent) => `${parent.replaceAll('\\', '/').replace(/\/$/, '')}/${appId}/`)
  const known = [usual[0], last].find((folder) => folder && existsSync(folder))
  const folder = known ?? (await makeFirst(usual))
  if (!folder || folder === last) return folder
  // The disk of `folder` was missing for a while, and `last` was used instead: moves the files from there.
  if (last && existsSync(last) && !(await moveSites(last, folder))) return last
  await writeFile(record, folder).catch(ignore('note where the files are'))
  return folder
}

/** The first of the folders that can be made. Owner-only, because the files are private. */
async function makeFirst(folders: string[]): Promise<string> {
  for (const folder of folders) {
    const made = mkdir(folder, { recursive: true, mode: 0o700 }).then(() => true)
    if (await made.catch(ignore('create the files folder'))) return folder
  }
  return ''
}

/** Moves the accounts' files. Returns false when that fails, as when a symlink makes both the same folder. */
async function moveSites(from: string, to: string): Promise<boolean> {
  const [source, target] = [from, to].map((folder) => join(folder, 'sites'))
  if (!existsSync(source)) return true
  try {
    await cp(source, target, { recursive: true })
    await rm(source, { recursive: true })
    return true
  } catch (error) {
    ignore('bring the files together')(error)
    return false
  }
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
