import { ignore } from '@/kernel/log'
import type { SyncRun } from '@/core/background/sync-run'
import type { Shown } from '@/core/components/course/activity/sync/save'
import { isSameTitle, wordsAndPicturesOf } from '@/core/components/course/activity/sync/look-alikes'
import { ActivitySync, type Synced } from '@/core/components/course/activity/sync/sync'
import { escapeHTML, toPlainLines, wordsOf } from '@/core/text/markup'
import {
  failWrite,
  isWriteFailure,
  lookUp,
  refuseWrite,
  textOfFailure,
  waitIfRefused,
} from '@/core/util/failures'
import { uniqueArray } from '@/core/util/records'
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

/** A page that this device has sent. */
interface SentPage {
  pageid: number
}

export function toItem(raw: RawIds): SubwikiItem {
  const ids = toIds(raw)
  return { ...ids, instance: ids.wikiid }
}

const keyOf = ({ title, ...ids }: WaitingPage) => `${subwikiBlockId(ids)}#${title}`

/** Sends new pages, at once or when the site can be reached again. */
export class WikiSync extends ActivitySync<SubwikiItem, PageOutcomes> {
  override readonly component = qxaModWikiComponent
  protected override readonly moduleName = 'wiki'

  idOf(item: SubwikiItem): number | string {
    return subwikiBlockId(item) || 0
  }

  /** Warnings are stored under the wiki, because a subwiki has no id until the site has created it. */
  override warningsIdOf(item: SubwikiItem): number | string {
    return item.wikiid ? `wiki#${item.wikiid}` : this.idOf(item)
  }

  /** Saves a new page. Resolves with its id, or with false when it waits. */
  async newPage(
    title: string,
    content: string,
    ids: SubwikiIds,
    shown?: Shown<WaitingPage>,
  ): Promise<number | false> {
    const { $qxaModWiki: wikis, $qxLang: language } = this.qx
    const siteId = this.qx.$qxSite.getId()
    const page = toWaitingPage(title, content, ids)
    const shownTitle = shown === 'nothing' ? undefined : shown?.title
    const titles = uniqueArray([title, shownTitle ?? title])
    // After an attempt, the site's list of pages may contain this very page.
    const mayBeListed = !page.wikiid || !!(await this.#store.reread(page, siteId))
    // Not awaited here, since only a page that has to wait needs the answer.
    const isTitleUsed = mayBeListed ? false : wikis.isTitleUsed(page, title, siteId)
    let isTried = !this.qx.$qxApp.isOnline()
    const save = {
      store: this.#store,
      replaces: titles.map((each) => ({ ...toIds(ids), title: each })),
      shown,
      creates: true,
      key: keyOf(page),
      send: () => {
        isTried = true
        return this.#send(page, siteId)
      },
      // After a logout, no form could show this refusal. The page then waits, and the site decides.
      toRecord: async () =>
        isTried && this.qx.$qxSitesManager.isCurrentSite(siteId) && (await isTitleUsed)
          ? language.translateAndReject('qxa.mod_wiki.pageexists')
          : page,
    }
    const result = await this.sendOrKeep(toItem(ids), save, siteId)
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
    const { $qxApp: app, $qxLang: language } = this.qx
    const outcomes: PageOutcomes = { created: [], discarded: [] }
    report(outcomes)
    const pages = await this.#store.list(toIds(item), run.siteId)
    if (pages.length && !app.isOnline()) {
      return language.translateAndReject('qx.core.networkerrormsg')
    }
    pages.sort((a, b) => a.timecreated - b.timecreated)
    await run.send(this.#store, pages, {
      // The first page creates a missing subwiki. Sent in parallel, each page would try to.
      lane: ({ subwikiid }) => (subwikiid ? undefined : 'new subwiki'),
      send: async (page) => {
        const pageid = await this.#send(page, run.siteId).catch((failure) =>
          this.#keepIfTitleIsTaken(page, failure, run.siteId),
        )
        outcomes.created.push({ pageid, title: page.title })
        // Makes the page readable offline, since `readAgain` reads only the list. Not awaited, since the
        // screen would meanwhile show the page twice.
        this.qx.$qxaModWiki
          .getPageContents(pageid, { siteId: run.siteId })
          .catch(ignore('read the page back'))
      },
      warning: ({ title }, error) => {
        const name = escapeHTML(title)
        const params = { component: language.instant('qxa.mod_wiki.wikipage'), name, error }
        const warning = language.instant('qx.core.warningofflinedatadeleted', params)
        outcomes.discarded.push({ title, warning })
        return warning
      },
    })
  }

  protected override readAgain(item: SubwikiItem, siteId: string) {
    return this.qx.$qxaModWiki.getSubwikiPages(item, { siteId })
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
   * Creates the page on the site, which refuses a second one of the same title. If an earlier attempt has created
   * it, and only the answer was lost, what the user has changed since is sent as an edit.
   */
  async #send(page: WaitingPage, siteId?: string): Promise<number> {
    const { $qxaModWiki: wikis } = this.qx
    const { title, cachedcontent: content } = page
    const edit = async (pageid: number) => {
      await wikis.editPage(pageid, content, undefined, siteId).catch(failWrite)
      return { pageid }
    }
    const write = {
      key: keyOf(page),
      version: content,
      send: async () => ({ pageid: await wikis.newPageOnline(title, content, page, siteId) }),
      findSent: (version: string) => this.#findSent(page, version, siteId),
      amend: ({ pageid }: SentPage) => edit(pageid),
      isWaiting: () => this.#store.has({ ...toIds(page), title }, siteId),
    }
    const { pageid } = await this.sendOnce(write, siteId)
    // The site may have one of the earlier texts, so the latest one is sent as an edit.
    if (page.earlierContents?.length) await edit(pageid)
    return pageid
  }

  /** Rejects with the failure. If the title is taken, the page keeps waiting for the user to change it. */
  async #keepIfTitleIsTaken(page: WaitingPage, failure: unknown, siteId: string): Promise<never> {
    if (isWriteFailure(failure) && failure.wserror) {
      const { $qxaModWiki: wikis } = this.qx
      await lookUp(wikis.getSubwikiPages(page, { siteId, cache: 'never' }))
      if (await wikis.isTitleUsed(page, page.title, siteId))
        return refuseWrite(textOfFailure(failure.error), 'qxa.mod_wiki.titletaken')
    }
    throw failure
  }

  /** Looks for the page on the site by title and content, because somebody else may have used the title. */
  async #findSent(page: WaitingPage, version: string, siteId?: string): Promise<SentPage[]> {
    if (!page.wikiid) return []
    const { $qxaModWiki: wikis } = this.qx
    const how = { siteId, cache: 'never' } as const
    const listed = await wikis.getSubwikiPages(page, how)
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    const titles = [page.title, await site.asSent(page.title)]
    const pageid = listed.find(({ title }) => titles.some((typed) => isSameTitle(title, typed)))?.id
    if (!pageid || !(await wikis.getPageContents(pageid, how)).caneditpage) return []
    // Since the user may edit the page, a refusal means that somebody else has locked it: try again later.
    const reading = wikis.getPageForEditing(pageid, { siteId })
    const { content = '' } = await waitIfRefused(reading)
    // The latest version has arrived also if others have added to the page since. An earlier one has not: the latest
    // would then be sent as an edit, and replace what they have added.
    const isLatest = version === (await site.asSent(page.cachedcontent))
    const isOwn =
      (isLatest && hasLines(content, version)) ||
      [version, ...(page.earlierContents ?? [])].some((each) => isSamePage(content, each))
    return isOwn ? [{ pageid }] : []
  }

  get #store() {
    return this.qx.$qxaModWikiOffline.pages
  }
}

/** Whether two texts are the same page: by words and pictures, as sites clean markup, or by their source. */
export function isSamePage(onSite: string, written: string): boolean {
  const [found, sought] = [onSite, written].map(wordsAndPicturesOf)
  return onSite.trim() === written.trim() || (!!sought && found === sought)
}

/** Whether a page has every line of a text, beside what others may have added. */
function hasLines(onSite: string, written: string): boolean {
  const words = wordsOf(onSite)
  const lines = toPlainLines(written).split('\n').map(wordsOf)
  return lines.some(Boolean) && lines.every((line) => words.includes(line))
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
