import type { Services } from '@/kernel/services'
import type { SiteInfo } from '@/core/sites/types'
import { allPromises } from '@/core/util/promises'

/** An account as the first generation of the application kept it in localStorage. */
type OldSite = SiteInfo & { id: string; token: string }

/** The prefix of the localStorage keys that are still in use. */
const currentKeyPrefix = 'qxCore'

/** Moves the accounts to the sites store. One that is there already keeps its newer token. */
export async function importSites(qx: Services, storedIds: string[]): Promise<void> {
  const ids = localStorage.getItem('sites')?.split(',').filter(Boolean) ?? []
  const sites = ids.flatMap((id) => readSite(qx, id) ?? [])
  await allPromises(
    sites
      .filter(({ id }) => !storedIds.includes(id))
      .map(({ id, token, ...infos }) =>
        qx.$qxSitesManager.addSite(id, infos.siteurl, token, infos),
      ),
  )
  for (const key of Object.keys(localStorage)) {
    if (!key.startsWith(currentKeyPrefix)) localStorage.removeItem(key)
  }
}

function readSite(qx: Services, id: string): OldSite | undefined {
  const log = qx.$qxLog.getInstance('$qxUpdateManager')
  const text = localStorage.getItem(`sites-${id}`)
  if (!text) return void log.warn(`Site ${id} not found in local storage. Ignoring.`)
  const site = parse(text)
  if (!site?.id || !site.siteurl) return void log.warn(`Site ${id} data is invalid. Ignoring.`)
  return site
}

function parse(text: string): OldSite | undefined {
  try {
    return JSON.parse(text)
  } catch {
    // Not logged: the parser's message quotes the text, which holds a token.
    return undefined
  }
}
