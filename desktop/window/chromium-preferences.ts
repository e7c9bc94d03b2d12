import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'

/** What a browser does and an application does not: keep passwords and a history, translate pages. */
const wanted = {
  credentials_enable_service: false,
  history: { saving_disabled: true },
  translate: { enabled: false },
}

/** Settings that no flag has; the browser reads them when it starts. */
export async function setPreferences(profileFolder: string): Promise<void> {
  const folder = join(profileFolder, 'Default')
  const file = join(folder, 'Preferences')
  const stored = await readFile(file, 'utf8')
    .then(JSON.parse)
    .catch(() => ({}))
  await mkdir(folder, { recursive: true, mode: 0o700 })
  await writeFile(file, JSON.stringify({ ...stored, ...wanted }))
}
