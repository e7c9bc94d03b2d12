import { randomBytes } from 'node:crypto'
import { existsSync } from 'node:fs'
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'

/** This user's key, in Base64; made at the first start. Nobody else may read its file. */
export async function readSecretKey(dataFolder: string): Promise<string> {
  const file = join(dataFolder, 'key')
  // One that is there and cannot be read stays: what it encrypted would be lost with it.
  const stored = existsSync(file) ? await readFile(file, 'utf8') : ''
  if (Buffer.from(stored, 'base64').length === 32) return stored
  const key = randomBytes(32).toString('base64')
  await writeFile(file, key, { mode: 0o600 })
  return key
}
