import { randomBytes } from 'node:crypto'
import { existsSync } from 'node:fs'
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'

/** The user's encryption key in Base64, generated at the first start into an owner-only file. */
export async function readSecretKey(dataFolder: string): Promise<string> {
  const file = join(dataFolder, 'key')
  // A read error must not lead to a new key: the encrypted tokens would be lost.
  const stored = existsSync(file) ? await readFile(file, 'utf8') : ''
  if (Buffer.from(stored, 'base64').length === 32) return stored
  const key = randomBytes(32).toString('base64')
  await writeFile(file, key, { mode: 0o600 })
  return key
}
