import type { Services } from '@/kernel/services'
import type { Site } from '@/core/sites/site'

/** The store of earlier versions. It is in no schema, so only their databases have it. */
const oldStore = 'qxa_mod_wiki_new_pages'

interface OldPage {
  title: string
  cachedcontent: string
  subwikiid?: number | string
}

/** Moves unsent pages to the current store. The old one is cleared only when all of them are there. */
export async function migrateSite({ $qxaModWikiOffline: offline }: Services, site: Site) {
  const db = site.getDb()
  if (!(await db.hasStore(oldStore))) return
  for (const { title, cachedcontent, subwikiid } of await db.getAll<OldPage>(oldStore)) {
    if (!(Number(subwikiid) > 0)) continue
    // An interrupted run may have moved the page, and the user may have edited it since.
    if (await offline.getNewPage(title, { subwikiid }, site.getId())) continue
    await offline.saveNewPage(title, cachedcontent, { subwikiid }, site.getId())
  }
  await db.removeAll(oldStore)
}
