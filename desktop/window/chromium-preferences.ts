import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { ignore } from '../log.ts'
import { pageOrigin } from '../server/addresses.ts'

type Preferences = { [name: string]: Preferences | boolean | number }

const wanted: Preferences = {
  // An application saves no passwords, no input and no history, and offers no translation.
  credentials_enable_service: false,
  // Autofill would offer the next user what this one has typed, also on sites.
  autofill: { profile_enabled: false, credit_card_enabled: false },
  history: { saving_disabled: true },
  translate: { enabled: false },
  profile: {
    // Else downloaded pages, which are of another site, have neither storage nor cookies.
    cookie_controls_mode: 0,
    // Else Chromium deletes all accounts and waiting work when the disk is nearly full. A permission
    // that is granted over CDP does not prevent that, although the page is told that it does.
    content_settings: {
      exceptions: { durable_storage: { [`${pageOrigin}:80,*`]: { setting: 1 } } },
    },
  },
  // The page is light. With a dark desktop theme the window would start dark and then flash.
  browser: { theme: { color_scheme: 1, color_scheme2: 1, follows_system_colors: false } },
  extensions: { theme: { system_theme: 0 } },
}

/** Writes the preferences that have no command-line flag; Chromium reads them at its start. */
export async function setPreferences(profileFolder: string): Promise<void> {
  const folder = join(profileFolder, 'Default')
  const file = join(folder, 'Preferences')
  const stored = await readFile(file, 'utf8').then(JSON.parse).catch(ignore('read the preferences'))
  await mkdir(folder, { recursive: true, mode: 0o700 })
  await writeFile(file, JSON.stringify(merge(stored, wanted)))
}

function merge(stored: Preferences | undefined, changes: Preferences): Preferences {
  const merged = { ...stored }
  for (const [name, value] of Object.entries(changes)) {
    merged[name] = typeof value === 'object' ? merge(stored?.[name] as Preferences, value) : value
  }
  return merged
}
