import type { SyncRun } from '@/core/background/sync-run'
import { ActivitySync, type Synced } from '@/core/components/course/activity/sync/sync'
import { failWrite, type WriteFailure } from '@/core/util/failures'
import { qxaModWikiComponent } from '../constants'
import { subwikiBlockId, toIds, type RawIds, type SubwikiIds } from '../ids'
import { toWaitingPage, type WaitingPage } from './offline'

export const qxaModWikiSubwikiAutomSyncedEvent = 'qxa_mod_wiki_subwiki_autom_synced'
export const qxaModWikiManualSyncedEvent = 'qxa_mod_wiki_manual_synced'

/** One subwiki. `instance` is 0 for pages that were stored without their wiki's id. */
export interface SubwikiItem extends SubwikiIds {
  instance: number
}

/** What became of a subwiki's waiting pages. */
export interface PageOutcomes {
  created: { pageid: number; title: string }[]
  discarded: { title: string; warning: string }[]
}

/** A waiting page as the site has it. */
interface SentPage {
  pageid: number
  content: string
}

export function toItem(raw: RawIds): SubwikiItem {
  const ids = toIds(raw)
  return { ...ids, instance: ids.wikiid }
}

function contentsOf({ earlierContents = [], cachedcontent }: WaitingPage): string[] {
  return [...new Set([...earlierContents, cachedcontent])]
}

/** Sends new pages: at once if it can, and otherwise later. */
export class WikiSync extends ActivitySync<SubwikiItem, PageOutcomes> {
  override readonly component = qxaModWikiComponent
  protected override readonly moduleName = 'wiki'

  idOf(item: SubwikiItem): number | string {
    return subwikiBlockId(item) || 0
  }

  /** A subwiki's id changes when the site creates it, so warnings are stored under the wiki. */
  override warningsIdOf(item: SubwikiItem): number | string {
    return item.wikiid ? `wiki#${item.wikiid}` : this.idOf(item)
  }

  /** Resolves with the id of the created page, or with false when the page waits. */
  async newPage(title: string, content: string, ids: SubwikiIds): Promise<number | false> {
    const { $qxaModWiki: wikis, $qxLang: language } = this.qx
    const siteId = this.qx.$qxSite.getId()
    const page = toWaitingPage(title, content, ids)
    const earlier = await this.#store.reread(page, siteId)
    if (earlier) page.earlierContents = contentsOf(earlier)
    // Only before the first attempt: afterwards the list may hold this very page.
    const isTitleUsed = !earlier && page.wikiid && (await wikis.isTitleUsed(page, title, siteId))
    const result = await this.sendOrKeep(toItem(ids), {
      store: this.#store,
      replaces: { ...toIds(ids), title },
      send: () => this.#send(page, siteId),
      keep: () => (isTitleUsed ? language.translateAndReject('qxa.mod_wiki.pageexists') : page),
    })
    return result.sent && result.answer
  }

  protected async waitingItems(siteId: string): Promise<SubwikiItem[]> {
    return (await this.#store.list({}, siteId)).map(toItem)
  }

  protected async work(
    item: SubwikiItem,
    run: SyncRun,
    _mayAsk: boolean,
    report: (outcomes: PageOutcomes) => void,
  ) {
    const { $qxaModWikiOffline: offline, $qxApp: app, $qxLang: language } = this.qx
    const outcomes: PageOutcomes = { created: [], discarded: [] }
    report(outcomes)
    const pages = await offline.getSubwikiNewPages(item, run.siteId)
    if (pages.length && !app.isOnline()) {
      return language.translateAndReject('qx.core.networkerrormsg')
    }
    pages.sort((a, b) => a.timecreated - b.timecreated)
    await run.send(this.#store, pages, {
      // Side by side, each page would try to create a subwiki that does not exist yet.
      lane: ({ subwikiid }) => (subwikiid ? undefined : 'new subwiki'),
      send: async (page) => {
        const pageid = await this.#send(page, run.siteId)
        outcomes.created.push({ pageid, title: page.title })
      },
      warning: ({ title }, error) => {
        const params = { component: language.instant('qxa.mod_wiki.wikipage'), name: title, error }
        const warning = language.instant('qx.core.warningofflinedatadeleted', params)
        outcomes.discarded.push({ title, warning })
        return warning
      },
    })
  }

  protected invalidate({ wikiid }: SubwikiItem, siteId: string) {
    return this.qx.$qxaModWiki.invalidateSubwikis(wikiid, siteId)
  }

  protected announce(item: SubwikiItem, synced: Synced<PageOutcomes>) {
    const { siteId, warnings, created = [], discarded = [] } = synced
    const data = { siteid: siteId, ...toIds(item), created, discarded, warnings }
    this.qx.$qxEvents.trigger(qxaModWikiSubwikiAutomSyncedEvent, data)
  }

  protected override announceManual(item: SubwikiItem, synced: Synced<PageOutcomes>) {
    const { siteId, updated, warnings, created = [], discarded = [] } = synced
    const { subwikiid, wikiid, userid, groupid } = item
    const subwikis = { [subwikiid]: { userid, groupid, created, discarded } }
    const data = { siteid: siteId, wikiid, updated, warnings, subwikis }
    this.qx.$qxEvents.trigger(qxaModWikiManualSyncedEvent, data)
  }

  /**
   * A page that has arrived, but whose answer was lost, would be refused a second time. If the user
   * has changed it since, the change goes as an edit.
   */
  async #send(page: WaitingPage, siteId?: string): Promise<number> {
    const { $qxaModWiki: wikis } = this.qx
    const { title, cachedcontent: content } = page
    const write = {
      key: `${subwikiBlockId(page)}#${title}`,
      send: async () => ({
        pageid: await wikis.newPageOnline(title, content, page, siteId),
        content,
      }),
      findSent: () => this.#findSent(page, siteId),
      isWaiting: () => this.#store.has({ ...toIds(page), title }, siteId),
    }
    const sent = await this.sendOnce<SentPage>(write, siteId)
    if (sent.content !== content) {
      await wikis.editPage(sent.pageid, content, undefined, siteId).catch(failWrite)
      await wikis.invalidatePage(sent.pageid, siteId)
    }
    return sent.pageid
  }

  /** Somebody else may have used the title, so the source has to be one that the user wrote. */
  async #findSent(page: WaitingPage, siteId?: string): Promise<SentPage | undefined> {
    if (!page.wikiid) return undefined
    const { $qxaModWiki: wikis } = this.qx
    const how = { siteId, cache: 'never' } as const
    const listed = await wikis.getSubwikiPages(page, how)
    const pageid = listed.find(({ title }) => title === page.title)?.id
    if (!pageid || !(await wikis.getPageContents(pageid, how)).caneditpage) return undefined
    // The user may edit, so a refusal means somebody else's edit lock: the page waits for its end.
    const source = await wikis
      .getPageForEditing(pageid, { siteId })
      .catch((error) => Promise.reject({ error, wserror: false } satisfies WriteFailure))
    const content = contentsOf(page).findLast((each) => each.trim() === source.content?.trim())
    return content === undefined ? undefined : { pageid, content }
  }

  get #store() {
    return this.qx.$qxaModWikiOffline.pages
  }
}

declare module '@/core/events' {
  interface EventMap {
    [qxaModWikiSubwikiAutomSyncedEvent]: SubwikiIds &
      PageOutcomes & { siteid: string; warnings: string[] }
    [qxaModWikiManualSyncedEvent]: {
      siteid: string
      wikiid: number
      updated: boolean
      warnings: string[]
      subwikis: Record<number, PageOutcomes & { userid: number; groupid: number }>
    }
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModWikiSync: WikiSync
  }
}
