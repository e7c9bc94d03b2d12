import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'

/** Where the browser notes the addresses that its windows showed; each with its journals. */
const traces =
  /^(DIPS|Favicons|History|Network Action Predictor|segmentation_platform|Sessions|Top Sites)(?![a-z])/

/**
 * Addresses of files and of logins hold the user's token, and no setting keeps the browser from noting
 * all of them. What the page itself stores lies elsewhere and stays.
 */
export async function removeTraces(profileFolder: string): Promise<void> {
  for (const folder of [profileFolder, join(profileFolder, 'Default')]) {
    const names = await readdir(folder).catch(() => [])
    for (const name of names.filter((name) => traces.test(name))) {
      // What the browser still holds open goes at the next start.
      await rm(join(folder, name), { recursive: true, force: true }).catch(() => {})
    }
  }
}
