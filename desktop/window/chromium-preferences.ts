import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { ignore } from '../log.ts'

const wanted = {
  // An application saves no passwords, no input and no history, and offers no translation.
  credentials_enable_service: false,
  // It would offer the next user what one has typed, also on sites.
  autofill: { profile_enabled: false, credit_card_enabled: false },
  history: { saving_disabled: true },
  translate: { enabled: false },
  // Else downloaded pages, which are of another site, have neither storage nor cookies.
  profile: { cookie_controls_mode: 0 },
  // The page is light. With a dark desktop theme the window would start dark and then flash.
  browser: { theme: { color_scheme: 1, color_scheme2: 1, follows_system_colors: false } },
  extensions: { theme: { system_theme: 0 } },
}

/** Writes the preferences that have no command-line flag; Chromium reads them at its start. */
export async function setPreferences(profileFolder: string): Promise<void> {
  const folder = join(profileFolder, 'Default')
  const file = join(folder, 'Preferences')
  const stored = await readFile(file, 'utf8').then(JSON.parse).catch(ignore('read the preferences'))
  const browser = { ...stored?.browser, ...wanted.browser }
  const profile = { ...stored?.profile, ...wanted.profile }
  const extensions = { ...stored?.extensions, ...wanted.extensions }
  await mkdir(folder, { recursive: true, mode: 0o700 })
  await writeFile(file, JSON.stringify({ ...stored, ...wanted, browser, profile, extensions }))
}
