import { ignore } from '@/kernel/log'
import { ActivityService, type Reading } from '@/core/components/course/activity/service'
import type { Site } from '@/core/sites/site'
import { siteTime } from '@/core/sites/time'
import type { SiteFile } from '@/core/sites/wire'
import type { Amendments } from '@/core/sites/types'
import { decodeHTML, escapeHTML } from '@/core/text/markup'
import { pluginfilePlaceholder } from '@/core/text/plugin-files'
import { confirmWrite } from '@/core/util/failures'
import { allPromises } from '@/core/util/promises'
import { qxaModWikiComponent } from './constants'
import { idsOf, isSameSubwiki, toIds, toSubwiki, type SubwikiIds } from './ids'
import type { SubwikiList } from './subwiki-list'
import type { ListedPage, PageContents, PageSection, Subwiki, WikiRecord } from './wire'

const cacheKeys = {
  subwikis: (wikiId: number) => `qxaModWiki:subwikis:${wikiId}`,
  pages: (wikiId: number) => `qxaModWiki:subwikipages:${wikiId}:`,
  files: (wikiId: number) => `qxaModWiki:subwikifiles:${wikiId}:`,
  page: (pageId: number) => `qxaModWiki:page:${pageId}`,
}

type Owner = Omit<SubwikiIds, 'subwikiid'>

/**
 * Talks to the site about wikis. New pages are saved through `$qxaModWikiSync`, which can wait. Titles are
 * plain text, but some sites escape them.
 */
export class Wiki extends ActivityService<WikiRecord> {
  readonly component = qxaModWikiComponent
  protected override readonly needs = [
    'mod_wiki_get_wikis_by_courses',
    'mod_wiki_get_subwikis',
    'mod_wiki_get_subwiki_pages',
    'mod_wiki_get_page_contents',
  ]

  /** By site and wiki. Kept, since building a list reads the profile of every user who has a subwiki. */
  readonly #subwikiLists = new Map<string, SubwikiList>()

  isPluginEnabledForEditing(site: Pick<Site, 'wsAvailable'> = this.qx.$qxSite): boolean {
    const functions = ['mod_wiki_get_page_for_editing', 'mod_wiki_new_page', 'mod_wiki_edit_page']
    return functions.every((name) => site.wsAvailable(name))
  }

  getWiki(courseId: number, id: number, field: 'id' | 'coursemodule', how?: Reading) {
    return this.find(courseId, field, id, how)
  }

  async getSubwikis(wikiid: number, how?: Reading): Promise<Subwiki[]> {
    const key = cacheKeys.subwikis(wikiid)
    const method = 'mod_wiki_get_subwikis'
    return (await this.readMember(method, 'subwikis', { wikiid }, key, how)).map(toSubwiki)
  }

  async getSubwikiPages(owner: Owner, how?: Reading): Promise<ListedPage[]> {
    const { data, key } = subwikiRequest(owner, cacheKeys.pages)
    const options = { sortby: 'title', sortdirection: 'ASC', includecontent: 0 }
    const method = 'mod_wiki_get_subwiki_pages'
    const pages = await this.readMember(method, 'pages', { ...data, options }, key, how)
    return pages.map((page) => ({
      ...page,
      id: Number(page.id),
      subwikiid: Number(page.subwikiid),
      title: decodeHTML(page.title),
    }))
  }

  getSubwikiFiles(owner: Owner, how?: Reading): Promise<SiteFile[]> {
    const { data, key } = subwikiRequest(owner, cacheKeys.files)
    return this.readMember('mod_wiki_get_subwiki_files', 'files', data, key, how)
  }

  /** The pages of all subwikis. */
  async getWikiPageList({ id }: WikiRecord, how?: Reading): Promise<ListedPage[]> {
    const subwikis = await this.getSubwikis(id, how)
    return (await Promise.all(subwikis.map((each) => this.getSubwikiPages(each, how)))).flat()
  }

  async getWikiFileList({ id }: WikiRecord, how?: Reading): Promise<SiteFile[]> {
    const subwikis = await this.getSubwikis(id, how)
    return (await Promise.all(subwikis.map((each) => this.getSubwikiFiles(each, how)))).flat()
  }

  async getPageContents(pageid: number, how?: Reading): Promise<PageContents> {
    const key = cacheKeys.page(pageid)
    const page = await this.readMember('mod_wiki_get_page_contents', 'page', { pageid }, key, how)
    return { ...page, ...toIds(page), id: Number(page.id), title: decodeHTML(page.title) }
  }

  /** The id of the page with a title. Goes by the page list that was read last, and never rejects. */
  async findPage(ids: SubwikiIds, title: string, siteId?: string): Promise<number | undefined> {
    const how: Reading = { siteId, cache: 'any-age' }
    const listPages = async () => {
      const subwikis = await this.getSubwikis(ids.wikiid, how)
      const subwiki = subwikis.find((each) => isSameSubwiki(idsOf(each), ids))
      return subwiki && this.getSubwikiPages(subwiki, how)
    }
    const pages = await listPages().catch(ignore('list the pages'))
    return pages?.find((page) => page.title.trim() === title.trim())?.id
  }

  /** Whether the title is in use. Like `findPage`, goes by the page list that was read last. */
  async isTitleUsed(ids: SubwikiIds, title: string, siteId?: string): Promise<boolean> {
    return !!(await this.findPage(ids, title, siteId))
  }

  /** Takes the user's edit lock on the page, or renews it. */
  async getPageForEditing(
    pageid: number,
    { section, lockonly, siteId }: { section?: string; lockonly?: boolean; siteId?: string } = {},
  ): Promise<PageSection> {
    const site = await this.site(siteId)
    const { pagesection } = await site.write('mod_wiki_get_page_for_editing', {
      pageid,
      ...(section && { section }),
      ...(lockonly && site.isVersionGreaterEqualThan('3.2') && { lockonly: 1 }),
    })
    return pagesection ?? Promise.reject()
  }

  async editPage(pageid: number, content: string, section?: string, siteId?: string) {
    const site = await this.site(siteId)
    const data = { pageid, content, ...(section && { section }) }
    // After the edit of a section, only the site knows the text of the whole page.
    const amends = () => (section ? {} : { [cacheKeys.page(pageid)]: withText(content) })
    const answer = await site.write('mod_wiki_edit_page', data, { changes: this.changes, amends })
    return answer.pageid || Promise.reject()
  }

  /** Creates a page, and resolves with its id. This also creates a subwiki that has no id yet. */
  async newPageOnline(title: string, content: string, ids: SubwikiIds, siteId?: string) {
    const { subwikiid, wikiid, userid, groupid } = ids
    const place = subwikiid ? { subwikiid } : wikiid ? { wikiid, userid, groupid } : {}
    const data = { title, content, contentformat: 'html', ...place }
    const now = siteTime(this.qx, await this.site(siteId))
    const amends = ({ pageid: id }: { pageid?: number }): Amendments => {
      if (!id || !wikiid) return {}
      const page = { id, title: escapeHTML(title), subwikiid, timemodified: now }
      return { [subwikiRequest(ids, cacheKeys.pages).key]: withPage(page) }
    }
    const answer = await this.write('mod_wiki_new_page', data, siteId, { amends })
    return confirmWrite(answer, 'pageid')
  }

  async logView(wikiid: number): Promise<void> {
    await this.report('mod_wiki_view_wiki', { wikiid })
  }

  async logPageView(pageid: number): Promise<void> {
    await this.report('mod_wiki_view_page', { pageid })
  }

  getSubwikiList(wikiId: number, siteId: string): SubwikiList | undefined {
    return this.#subwikiLists.get(`${siteId}#${wikiId}`)
  }

  setSubwikiList(wikiId: number, siteId: string, list: SubwikiList) {
    this.#subwikiLists.set(`${siteId}#${wikiId}`, list)
  }

  clearSubwikiLists() {
    this.#subwikiLists.clear()
  }

  invalidateWikiData(courseId: number, siteId?: string): Promise<void> {
    return this.invalidate([this.listKeyOf(courseId)], siteId)
  }

  /** Invalidates a wiki's subwikis with their lists of pages and files. */
  async invalidateSubwikis(wikiId: number, siteId?: string): Promise<void> {
    const site = await this.site(siteId)
    this.#subwikiLists.delete(`${site.getId()}#${wikiId}`)
    await allPromises([
      site.invalidateWsCacheForKey(cacheKeys.subwikis(wikiId)),
      site.invalidateWsCacheForKeyStartingWith(cacheKeys.pages(wikiId)),
      site.invalidateWsCacheForKeyStartingWith(cacheKeys.files(wikiId)),
    ])
  }

  invalidatePage(pageId: number, siteId?: string): Promise<void> {
    return this.invalidate([cacheKeys.page(pageId)], siteId)
  }

  async invalidateAnswers(moduleId: number, courseId: number, siteId: string) {
    const { id } = await this.getWiki(courseId, moduleId, 'coursemodule', { siteId })
    await allPromises([
      this.invalidateWikiData(courseId, siteId),
      this.invalidateSubwikis(id, siteId),
    ])
  }

  protected async list(courseId: number, how?: Reading) {
    const wikis = await this.readList('mod_wiki_get_wikis_by_courses', 'wikis', courseId, how)
    return wikis.map((wiki) => ({ ...wiki, firstpagetitle: decodeHTML(wiki.firstpagetitle) }))
  }
}

/** Adds a new page to a cached list. A subwiki opens with its first page. */
const withPage =
  (page: Omit<ListedPage, 'firstpage'>) =>
  (cached: { pages: ListedPage[] }): { pages: ListedPage[] } => ({
    ...cached,
    pages: [...cached.pages, { ...page, firstpage: !cached.pages.length }],
  })

/** Puts a new text into a cached page. Its embedded files keep the URL that the page has for them. */
const withText =
  (content: string) =>
  ({ page }: { page: PageContents }): { page: PageContents } => {
    const [, base = ''] = page.cachedcontent.match(/"([^"]*\/mod_wiki\/attachments\/\d+)/) ?? []
    return {
      page: { ...page, cachedcontent: content.replaceAll(pluginfilePlaceholder, () => base) },
    }
  }

/** The site's functions that read take -1 for "no group", whereas the one that adds a page takes 0. */
function subwikiRequest({ wikiid, groupid, userid }: Owner, prefix: (wikiId: number) => string) {
  const data = { wikiid, groupid: groupid || -1, userid: userid || 0 }
  return { data, key: `${prefix(wikiid)}${data.groupid}:${data.userid}` }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModWiki: Wiki
  }
}
