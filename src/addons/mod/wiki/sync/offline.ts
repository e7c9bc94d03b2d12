import type { Services } from '@/kernel/services'
import { WaitingStore } from '@/core/background/waiting-store'
import type { StoreSchema } from '@/core/database'
import { indexesOn } from '@/core/database/schema'
import { deviceTime } from '@/core/util/times'
import { isSameSubwiki, toIds, type RawIds, type SubwikiIds } from '../ids'

export const qxaModWikiNewPagesStore = 'qxa_mod_wiki_new_pages_store'

const idFields = ['subwikiid', 'wikiid', 'userid', 'groupid']

export const newPagesSchema: StoreSchema = {
  name: qxaModWikiNewPagesStore,
  keyPath: [...idFields, 'title'],
  indexes: [
    ...indexesOn(...idFields, 'title'),
    { name: 'subwikiWikiUserGroup', keyPath: idFields },
  ],
}

/** A new page that has not been sent yet. Unlike the site's pages it has no id. */
export interface WaitingPage extends SubwikiIds {
  id?: undefined
  title: string
  cachedcontent: string
  contentformat: 'html'
  /** Milliseconds. */
  timecreated: number
  timemodified: number
  caneditpage: true
  /**
   * Only in records of earlier versions: the texts that this one replaced. The site may have one of
   * them, if its answer was lost.
   */
  earlierContents?: string[]
}

export function toWaitingPage(title: string, content: string, ids: RawIds): WaitingPage {
  const now = deviceTime()
  return {
    ...toIds(ids),
    title,
    cachedcontent: content,
    contentformat: 'html',
    timecreated: now,
    timemodified: now,
    caneditpage: true,
  }
}

/**
 * The new pages that wait. All four ids are part of a page's key. The `subwikiid` of a page that was written
 * before its subwiki existed stays 0.
 */
export class WikiOffline {
  readonly pages: WaitingStore<WaitingPage>

  constructor(qx: Services) {
    this.pages = new WaitingStore(qx, newPagesSchema, {
      textsOf: ({ cachedcontent }) => [cachedcontent],
    })
  }

  saveNewPage(title: string, content: string, ids: RawIds, siteId?: string): Promise<WaitingPage> {
    return this.pages.put(toWaitingPage(title, content, ids), siteId)
  }

  async getNewPage(title: string, ids: RawIds, siteId?: string): Promise<WaitingPage | undefined> {
    return (await this.getSubwikiNewPages(ids, siteId)).find((page) => page.title === title)
  }

  async getSubwikiNewPages(ids: RawIds, siteId?: string): Promise<WaitingPage[]> {
    const wanted = toIds(ids)
    const pages = await this.pages.list({ wikiid: wanted.wikiid }, siteId)
    return pages.filter((page) => isSameSubwiki(page, wanted))
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModWikiOffline: WikiOffline
  }
}
