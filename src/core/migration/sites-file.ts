/*
 * Writes all stored accounts to one JSON file, once at the call and again after each site event.
 * Tokens are decrypted only so that their plain text can be found and masked wherever a record
 * repeats it.
 */
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { qxCoreEventSiteAdded, qxCoreEventSiteDeleted, qxCoreEventSiteUpdated } from '@/core/events'
import { Secrets } from '@/core/sites/accounts/secrets'
import { StoredSites, type SiteRecord } from '@/core/sites/accounts/stored-sites'
import { limitTo } from '@/core/util/promises'

export const sitesFilePath = 'migration/sites.json'

const mask = 'private'

/** Keeps a JSON copy of the stored accounts, without their tokens, in the application's folder. */
export function mirrorSites(qx: Services) {
  if (!qx.$qxFS.isAvailable()) return
  const stored = new StoredSites(qx)
  const secrets = new Secrets(qx)
  // Events can come faster than the file is written. Each queued run reads the accounts anew, so
  // the last one leaves the latest state.
  const serially = limitTo(1)

  async function write() {
    const accounts = (await stored.all()).map(async (record) => {
      const { token, privatetoken = '' } = record
      // A token that cannot be decrypted does not stop the copy: the field itself is masked by
      // name anyway.
      const tokens = [token, privatetoken].map((secret) =>
        secrets.read(secret).catch(ignore('decrypt a token')),
      )
      return toMaskedJson(record, await Promise.all(tokens))
    })
    await qx.$qxFS.writeFile(sitesFilePath, `[${await Promise.all(accounts)}]`)
  }

  const update = () => void serially(write).catch(ignore('write the sites file'))
  qx.$qxEvents.on(qxCoreEventSiteAdded, update)
  qx.$qxEvents.on(qxCoreEventSiteUpdated, update)
  qx.$qxEvents.on(qxCoreEventSiteDeleted, update)
  update()
}

/** Site information can repeat a token, or hold an earlier one, in a field or in a file's URL. */
function toMaskedJson(record: SiteRecord, tokens: (string | undefined)[]): string {
  // Empty tokens are skipped, because replacing an empty string would insert the mask between all
  // characters. The pattern then catches tokens not known here: "token=abc&file=1" becomes
  // "token=private&file=1".
  const maskText = (text: string) =>
    tokens
      .reduce<string>((masked, token) => (token ? masked.replaceAll(token, mask) : masked), text)
      .replace(/(token=)[^&#\s"']+/gi, `$1${mask}`)

  const masked = { ...record, token: mask, privatetoken: mask }
  return JSON.stringify(masked, (field, value) => {
    if (/token$/i.test(field)) return mask
    return typeof value === 'string' ? maskText(value) : value
  })
}
