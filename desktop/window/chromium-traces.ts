import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { ignore } from '../log.ts'

/** Profile entries that record visited or downloaded URLs, with their journal files. */
const traces =
  /^(DIPS|Favicons|History|Network Action Predictor|segmentation_platform|Sessions|shared_proto_db|Top Sites)(?![a-z])/

/**
 * Deletes the profile's records of URLs: those of files and auto-logins hold the token, and no
 * preference turns all of them off. The page's own storage is untouched.
 */
export async function removeTraces(profileFolder: string): Promise<void> {
  for (const folder of [profileFolder, join(profileFolder, 'Default')]) {
    const names = (await readdir(folder).catch(ignore('list the profile'))) ?? []
    for (const name of names.filter((name) => traces.test(name))) {
      // A file that is still locked is removed at the next start.
      await rm(join(folder, name), { recursive: true, force: true }).catch(ignore(`remove ${name}`))
    }
  }
}
